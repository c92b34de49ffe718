import type { Component } from 'vue'
import type { ScreenName } from '@/device/page'
import Home from '@/screens/home/Home.vue'
import Index from '@/screens/index/Index.vue'

export const screens: Record<ScreenName, Component> = {
  home: Home,
  index: Index,
}
