// @vitest-environment jsdom
import { readFileSync } from 'node:fs'
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { UpdateTabletSetting } from '@/database/settings'
import { parseLanguageFile, UpdateLanguage, useTexts, type ScreenTexts } from './texts'

const languages = ['french', 'german', 'italian', 'spanish', 'swedish']
const fileOf = (language: string) => readFileSync(`public/lang/${language}.xml`, 'utf8')
let answer: (address: string) => Response

beforeEach(async () => {
  // Strips the address down to the language, so `lang/french.xml` is answered with the real French
  // file. A test can assign another `answer` later, as the stub looks it up at each call.
  answer = address => new Response(fileOf(address.replace(/lang\/|\.xml/g, '')))
  vi.stubGlobal('fetch', async (address: string) => answer(address))
  // The applied language is module state that outlives a test, so it is brought back in line with
  // the stored setting here.
  await UpdateLanguage()
})

/**
 * Eager loading gives the modules themselves instead of functions that load them, and a new file
 * that fits the patterns is checked without being listed.
 */
const files = import.meta.glob<Record<string, unknown>>(['./*Texts.ts', '../screens/**/{texts,*Texts}.ts'], {
  eager: true,
})
const isTexts = (value: unknown): value is ScreenTexts =>
  typeof value === 'object' && value !== null && 'section' in value && 'english' in value
const asked = Object.values(files).flatMap(file => Object.values(file).filter(isTexts))

test.each(languages)('%s has every text that a screen asks for', language => {
  const sections = parseLanguageFile(fileOf(language))
  for (const { section, english } of asked) {
    // In the app a missing key quietly falls back to English. Comparing the list of gaps with an
    // empty one names the missing keys on failure, and an empty text counts as missing too.
    expect(Object.keys(english).filter(key => !sections[section]?.[key])).toEqual([])
  }
})

test('the form of the files: byte-order mark, comments, one level of groups, margins, the words of tables', () => {
  const file = `\uFEFF<?xml version="1.0"?><translations><home><!-- old --><a>A &amp; b</a>
    <c margin_left="-68px"/><d margin_left="1px">D</d><modal><title>T</title></modal></home>
    <datatable_jobs>{ "sInfo": "I", "oAria": { "sSort": "S" } }</datatable_jobs></translations>`
  expect(parseLanguageFile(file)).toEqual({
    home: { a: 'A & b', 'c.margin_left': '-68px', 'd.margin_left': '1px', d: 'D', 'modal.title': 'T' },
    datatable_jobs: { sInfo: 'I', 'oAria.sSort': 'S' },
  })
  // `DOMParser` does not throw on malformed XML but returns a document that describes the error,
  // so it is the check of the root's name that throws.
  expect(() => parseLanguageFile('<html>')).toThrow()
})

test('the chosen language is laid over the English key by key, from the next start on', async () => {
  const texts = useTexts({ section: 'index', english: { button_signin: 'Sign In', unheard: 'Stays' } })
  await UpdateTabletSetting('language', 'french')
  // Storing the setting alone changes nothing on screen until `UpdateLanguage` reads it.
  expect(texts.value.button_signin).toBe('Sign In')
  await UpdateLanguage()
  expect(texts.value).toEqual({ button_signin: 'Se connecter', unheard: 'Stays' })
  // A name outside the known languages gives English and is not put into a fetch address.
  await UpdateTabletSetting('language', '../../secret')
  await UpdateLanguage()
  expect(texts.value.button_signin).toBe('Sign In')
})

test('a file that can not be read leaves the English and an entry in the log', async () => {
  // `fetch` resolves on a 404 as well, so this failure comes from the check of `ok`.
  answer = () => new Response('', { status: 404 })
  await UpdateTabletSetting('language', 'german')
  await UpdateLanguage()
  expect(useTexts({ section: 'index', english: { button_signin: 'Sign In' } }).value.button_signin).toBe('Sign In')
  expect(await rows('select description from log')).toEqual([['Failed to read the german texts']])
})
