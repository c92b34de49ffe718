// @vitest-environment jsdom
import { Quasar } from 'quasar'
import { createApp, h } from 'vue'
import { expect, test, vi } from 'vitest'
import type { WheelWork } from '@/jobs/wheelWork'
import { provideActions } from './actions'
import VehicleDiagram from './VehicleDiagram.vue'

type Props = InstanceType<typeof VehicleDiagram>['$props']

function draw(props: Props): HTMLElement {
  const element = document.body.appendChild(document.createElement('div'))
  // provideActions has to run in setup, where provide works. The comma expression then returns the
  // render function, and the constant false means that the screen never counts as left.
  createApp({ setup: () => (provideActions('test', () => false), () => h(VehicleDiagram, props)) })
    .use(Quasar)
    .mount(element)
  return element
}

const cells = (axle: Element) =>
  [...axle.querySelectorAll('.beam, .tyre')].map(cell => {
    // The name of the picture is what lies between the last slash and '.svg'. A cell without a
    // picture is called 'empty'.
    const name =
      cell
        .querySelector('img')
        ?.getAttribute('src')
        ?.match(/([^/]+)\.svg/)?.[1] ?? 'empty'
    return cell.matches('.right') ? `right ${name}` : name
  })

// Each case gives the type, the number of wheels and the cells in page order, the beam last. Three
// wheels are drawn as two left and one right. One wheel, or a spare axle, has no beam, and no
// wheels leave the beam alone.
test.each([
  ['axle_steer', 2, ['tyre-hd', 'right tyre-hd', 'axle_steer-hd']],
  ['axle_trailer', 3, ['tyre-hd', 'tyre-hd', 'right tyre-hd', 'axle_trailer-hd']],
  ['axle_drive', 1, ['tyre-hd']],
  ['axle_drive', 0, ['axle_drive-hd']],
  ['axle_spare', 2, ['tyre-hd-spare', 'right tyre-hd-spare']],
  ['', 2, ['tyre-hd', 'right tyre-hd', 'empty']],
] as const)('an axle %j of %i wheels', (axleType, numWheels, drawn) =>
  expect(cells(draw({ axles: [{ axleType, numWheels }] }))).toEqual(drawn),
)

test('every tyre shows its work and what was read there, the outer depth outside, and can be tapped', async () => {
  const depths: [number, null, number] = [8, null, 7.5]
  const work: WheelWork = {
    states: new Map([
      ['A1', { kind: 'inspection', completed: true }],
      ['B1', { kind: 'work', completed: false }],
    ]),
    readings: new Map([
      ['A1', { depths, pressure: 105.7 }],
      ['A2', { depths, pressure: null }],
      ['B1', { depths, pressure: 0 }],
    ]),
  }
  const tap = vi.fn(async () => {})
  const drawn = draw({
    axles: [
      { axleType: 'axle_steer', numWheels: 2 },
      { axleType: 'axle_spare', numWheels: 1 },
    ],
    work,
    readings: true,
    tap,
  })
  expect(cells(drawn)).toEqual(['tyre-ticked-inspection', 'right tyre-hd', 'axle_steer-hd', 'tyre-work-work-spare'])
  // The depth and the pressure are separate elements, so their texts run together: '7.5105 psi' is
  // 7.5 and then 105. The pressure 105.7 is cut, not rounded, a missing one is a dash, and 0 is
  // shown as a reading. The right tyre A2 lists the same depths in reverse.
  expect([...drawn.querySelectorAll('.tyre')].map(({ textContent }) => textContent)).toEqual([
    '8/ - /7.5105 psi',
    '7.5/ - /8 -  psi',
    '8/ - /7.50 psi',
  ])
  // The second tyre on the page is the right one of the first axle, so the tap must pass on 'A2'.
  drawn.querySelectorAll<HTMLElement>('.tyre')[1]!.click()
  await vi.waitFor(() => expect(tap).toHaveBeenCalledWith('A2'))
})
