import { beforeEach, vi } from 'vitest'
import { prompts } from '@/device/prompts'
import { whenOldIdStays } from '@/database/presentIds'
import { useCreated } from './database'

/** What no code has caught. */
globalThis.reportError = fault => {
  throw fault
}

whenOldIdStays((id, column) => {
  if (column !== 'batchnumber') throw new Error(`${String(id)} has another id by now, and stays in ${column}`)
})

/** It ends what will never come: a busy machine takes many times as long as a quiet one. */
const { waitFor } = vi
vi.waitFor = (look, options) =>
  waitFor(look, { timeout: 30_000, ...(typeof options === 'number' ? { timeout: options } : options) })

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
