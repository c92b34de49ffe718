import { CompiledQuery } from 'kysely'
import { database } from '@/database/connection'
import { TakePhoto } from '@/device/camera'
import { scanCode } from '@/device/scanner'

/** Only builds for tests have it: the device's database, and what no screen asks for yet. */
const door = {
  sql: async (statement: string, values: unknown[] = []) =>
    (await database.executeQuery<Record<string, unknown>>(CompiledQuery.raw(statement, values))).rows,
  TakePhoto,
  scanCode,
}

declare global {
  interface Window {
    brenlow: typeof door
  }
}

window.brenlow = door
