import type { AxleType } from '@/vehicles/axleConfig'

/** The names of the axle types. */
export const axleTexts = {
  section: 'schema',
  english: {
    axletype_steer: 'Steer',
    axletype_steerlift: 'Steer Lift',
    axletype_steerdrive: 'Steer Drive',
    axletype_drive: 'Drive',
    axletype_freerolling: 'Free-Rolling',
    axletype_trailer_freerolling: 'Free-Rolling (Trailer)',
    axletype_trailer_steer: 'Steer (Trailer)',
    axletype_trailer_lift: 'Lift (Trailer)',
    axletype_spare: 'Spare',
  },
}

/** The text of each axle type, in the order in which they are offered. */
export const axleNames: Record<AxleType, keyof typeof axleTexts.english> = {
  axle_steer: 'axletype_steer',
  axle_steer_lift: 'axletype_steerlift',
  axle_steer_drive: 'axletype_steerdrive',
  axle_drive: 'axletype_drive',
  axle_free_rolling: 'axletype_freerolling',
  axle_trailer: 'axletype_trailer_freerolling',
  axle_trailer_steer: 'axletype_trailer_steer',
  axle_trailer_lift: 'axletype_trailer_lift',
  axle_spare: 'axletype_spare',
}
