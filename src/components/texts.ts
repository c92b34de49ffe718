import { computed, shallowRef, type ComputedRef } from 'vue'
import { device } from '@/device/stores'
import { CreateLogEntry, message } from '@/database/log'
import { GetTabletSetting } from '@/database/settings'

type Texts = Record<string, string>

/** The English texts of a screen, with the keys of its section in the language files. */
export interface ScreenTexts<Key extends string = string> {
  section: string
  english: Record<Key, string>
}

/** The languages that have a file. The page carries the code, by which the browser breaks long words. */
const languages = { french: 'fr', german: 'de', italian: 'it', spanish: 'es', swedish: 'sv' }

/** The texts of the chosen language by section. There are none for English, which stands in the code. */
const translated = shallowRef<Record<string, Texts>>({})
let applied: string | null = null

/**
 * Gives texts with their keys. A text in a group has the key "group.key", and the attribute `margin_left` has
 * "key.margin_left".
 */
function textsOf(parent: Element, prefix = ''): [string, string][] {
  return [...parent.children].flatMap(element => {
    const key = prefix + element.tagName
    const margin = element.getAttribute('margin_left')
    const own: [string, string][] = margin === null ? [] : [[`${key}.margin_left`, margin]]
    if (element.childElementCount) return [...own, ...textsOf(element, `${key}.`)]
    const text = element.textContent.trim()
    return text ? [...own, [key, text]] : own
  })
}

/** Gives the words of tables with their keys. They stand as JSON in one text. */
const wordsOf = (words: object, prefix = ''): [string, string][] =>
  Object.entries(words).flatMap(([key, word]: [string, string | object]) =>
    typeof word === 'string' ? [[prefix + key, word]] : wordsOf(word, `${prefix}${key}.`),
  )

export function parseLanguageFile(file: string): Record<string, Texts> {
  const { documentElement: root } = new DOMParser().parseFromString(file.replace(/^\uFEFF/, ''), 'text/xml')
  if (root.tagName !== 'translations') throw new Error('This is no language file')
  const sections = [...root.children].map(section => {
    const texts =
      section.tagName === 'datatable_jobs' ? wordsOf(JSON.parse(section.textContent) as object) : textsOf(section)
    return [section.tagName, Object.fromEntries(texts)]
  })
  return Object.fromEntries(sections) as Record<string, Texts>
}

async function readLanguage(language: keyof typeof languages) {
  try {
    const answer = await fetch(`lang/${language}.xml`)
    if (!answer.ok) throw new Error(answer.statusText)
    return parseLanguageFile(await answer.text())
  } catch (error) {
    const description = `Failed to read the ${language} texts`
    void CreateLogEntry({ file: 'common', location: 'UpdateLanguage', description, details: message(error), code: 0 })
    return null
  }
}

async function speak(chosen: string | null) {
  const language = chosen !== null && Object.hasOwn(languages, chosen) ? (chosen as keyof typeof languages) : null
  if (language === applied) return
  const texts = language && (await readLanguage(language))
  translated.value = texts ?? {}
  applied = texts && language
  document.documentElement.lang = texts ? languages[language] : 'en'
}

/** Applies the chosen language. Each screen does so at its start, and keeps the language until it is left. */
export async function UpdateLanguage() {
  const chosen = (await GetTabletSetting('language').catch(() => device.get('CurrentLanguage'))) ?? 'english'
  if (device.get('CurrentLanguage') !== chosen) device.set('CurrentLanguage', chosen)
  await speak(chosen)
}

/** Applies the language of the last start. In it the app can say what keeps the database from opening. */
export const speakLastLanguage = () => speak(device.get('CurrentLanguage'))

/** Gives the texts in the chosen language, and in English where it lacks one. */
export const useTexts = <Key extends string>({
  section,
  english,
}: ScreenTexts<Key>): ComputedRef<Record<Key, string>> =>
  computed(() => {
    const texts = translated.value[section] ?? {}
    return Object.fromEntries(
      Object.entries<string>(english).map(([key, text]) => [key, texts[key] ?? text]),
    ) as Record<Key, string>
  })

/** Lets a line end after a slash. */
export const breakable = (text: string) => text.replaceAll('/', '/\u200b')

/** Gives the hint for an empty field, but none where the label already begins with it. */
export const hintBeside = (label: string, hint: string | undefined) =>
  hint && label.startsWith(hint) ? undefined : hint
