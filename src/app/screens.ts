import type { Component } from 'vue'
import type { ScreenName } from '@/device/page'
import Index from '@/screens/index/Index.vue'

export const screens: Record<ScreenName, Component> = {
  index: Index,
}
