// @vitest-environment jsdom
import { readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import '~test/database'
import { UpdateLanguage } from '@/components/texts'
import { UpdateTabletSetting } from '@/database/settings'
import { entriesOf } from './fields'
import { labelOf, placeholderOf, useFormTexts } from './formTexts'

const onTablet = { isPhone: false, family: 'default' } as const
/**
 * Gives the label and the empty-field text of one field as a pair. Each call builds its own texts,
 * so a call made after a change of language sees the new words.
 */
const shown = (layout: ReturnType<Parameters<typeof useFormTexts>[0]>, name: string) => {
  const texts = useFormTexts(() => layout).value
  return [labelOf(texts, name), placeholderOf(texts, name)]
}

test('every field has a label', () => {
  // Both parts have keys in common, such as `brand`, so the fields of the removed tyre carry a
  // prefix in the names by which texts are looked up.
  const names = [
    ...entriesOf('work').map(([key]) => key),
    ...entriesOf('removed').map(([key]) => `removedtyredetails_${key}`),
  ]
  // The retorque is named as the server names this service.
  expect(names.filter(name => !shown(onTablet, name)[0])).toEqual(['30MinRetorque'])
})

// `regroovedto` has one text for both uses, and only the colon at its end is cut for the
// placeholder. `damagesize` needs a placeholder of its own, since cutting the colon would leave
// "(mm)".
test.each([
  ['brand', 'Brand:', 'Find brand...'],
  ['serialnumber', 'Full Serial Number:', 'Serial Number'],
  ['changewheelposition', 'Transfer to another wheel positon?', 'Transfer to another wheel positon?'],
  ['regroovedto', 'Regrooved To:', 'Regrooved To'],
  ['damagesize', 'Damage Size (mm):', 'Damage Size'],
  ['removedtyredetails_othertyreremovalreason', 'Removal Reason', 'Reason'],
  ['removedtyredetails_serialnumber', 'Full Serial Number', 'Serial Number'],
  ['removedtyredetails_tyrecondition', 'Tyre Condition:', 'Tyre Condition...'],
])('%s is called "%s" and says "%s" while it is empty', (name, label, placeholder) => {
  expect(shown(onTablet, name)).toEqual([label, placeholder])
})

test('some layouts have words of their own', () => {
  const onPhone = { isPhone: true, family: 'default' } as const
  const ofTractors = { isPhone: false, family: 'agricultural' } as const
  expect(shown(onTablet, 'treaddepthinner')).toEqual(['Tread Depth Inner:', 'Tread Depth Inner'])
  expect(shown(ofTractors, 'treaddepthinner')).toEqual(['Tread Depth Centre:', 'Tread Depth Centre'])
  // Only a tablet with a road vehicle says "Removal Reason". Being a phone or being off-road is
  // each enough for the other wording.
  expect([onTablet, onPhone, ofTractors].map(layout => shown(layout, 'removedtyredetails_removalreason')[0])).toEqual([
    'Removal Reason',
    'Damage Reason',
    'Damage Reason',
  ])
  expect([onTablet, onPhone].map(layout => shown(layout, 'removedtyredetails_casingbarcode')[1])).toEqual([
    'Casing Barcode',
    'Barcode',
  ])
})

test('another language says the same in every layout; what it has no text for stays English', async () => {
  // Answers each fetch with the file of that name under `public`, so the expected words below are
  // those of the translation files themselves.
  vi.stubGlobal('fetch', async (address: string) => new Response(readFileSync(`public/${address}`, 'utf8')))
  // Nothing in this test sets the language back to English afterwards.
  await UpdateTabletSetting('language', 'french')
  await UpdateLanguage()
  expect(shown({ isPhone: true, family: 'plant' }, 'treaddepthinner')).toEqual(shown(onTablet, 'treaddepthinner'))
  expect(shown(onTablet, 'removedtyredetails_brand')).toEqual(['Marque\u00a0:', 'Rechercher une marque...'])
  // The French colon follows a non-breaking space. The pattern that cuts the colon has to take
  // this space too, or the placeholder would end with it.
  expect(shown(onTablet, 'regroovedto')).toEqual(['Recreusé à\u00a0:', 'Recreusé à'])
  expect(shown(onTablet, 'dotcode')).toEqual(['Dot Code:', 'Dot Code'])
})
