import { beforeEach, vi } from 'vitest'
import { prompts } from '@/device/prompts'
import { whenOldIdStays } from '@/database/presentIds'
import { useCreated } from './database'

// An error that no code has caught must fail the test.
globalThis.reportError = fault => {
  throw fault
}

// A statement that looks for an id which was replaced would miss its record. Only `batchnumber` keeps the id that a job
// had on the device.
whenOldIdStays((id, column) => {
  if (column !== 'batchnumber') throw new Error(`${String(id)} has another id by now, and stays in ${column}`)
})

// The limit is only there to end a wait for something that never comes. It has to be long, since a busy machine takes
// many times as long as a quiet one.
const { waitFor } = vi
vi.waitFor = (look, options) =>
  waitFor(look, { timeout: 30_000, ...(typeof options === 'number' ? { timeout: options } : options) })

class TextStore extends Map<string, string> {
  getItem = (key: string) => this.get(key) ?? null
  setItem = (key: string, value: string) => void this.set(key, value)
  removeItem = (key: string) => void this.delete(key)
}

beforeEach(() => {
  Object.assign(globalThis, { sessionStorage: new TextStore(), localStorage: new TextStore() })
  prompts.splice(0)
  useCreated()
})
