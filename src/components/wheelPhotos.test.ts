// @vitest-environment jsdom
import { ref } from 'vue'
import { expect, test } from 'vitest'
import type { InspectionPhoto } from '@/jobs/inspectionPhotos'
import { draftOf } from './inspectionGrid'
import { useWheelPhotos } from './wheelPhotos'

const photo = (id: number | null): InspectionPhoto => ({ id, position: 'A1', image: `data:${id}`, imageSource: null })

test('a draft of an inspection brings back what was entered, over the work and photos that stand there now', () => {
  const rows = ref([{ wheelPosition: 'A1', treadDepth: '14.0', brandId: 21 }])
  const photos = ref([photo(30)])
  const { taken } = useWheelPhotos(photos)
  // The key is the wheel position and the field name with a space between. Writing through it
  // changes the row in `rows` itself and leaves its `brandId` alone.
  draftOf(rows.value)['A1 treadDepth']!.value = '5.2'
  // Assigning `taken` replaces only photos with a null id, so stored photo 30 stays and the
  // draft's photo follows it.
  taken.value = [photo(null)]
  expect(rows.value).toEqual([{ wheelPosition: 'A1', treadDepth: '5.2', brandId: 21 }])
  expect([photos.value.map(({ id }) => id), taken.value]).toEqual([[30, null], [photo(null)]])
})
