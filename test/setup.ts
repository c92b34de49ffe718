import { beforeEach } from 'vitest'
import { prompts } from '@/device/prompts'
import { useCreated } from './database'

class Texts extends Map<string, string> {
  getItem = (key: string) => this.get(key) ?? null
  setItem = (key: string, value: string) => void this.set(key, value)
  removeItem = (key: string) => void this.delete(key)
}

beforeEach(() => {
  Object.assign(globalThis, { sessionStorage: new Texts(), localStorage: new Texts() })
  prompts.splice(0)
  useCreated()
})
