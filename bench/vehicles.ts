/**
 * Makes sample vehicles as plain rows, whose values must stay in the order of `columns`.
 */
export const columns = [
  'id', 'vrm', 'make', 'fleetid', 'companyid', 'companyname', 'fleetnumber', 'istrailer', 'osvaxleconfig', 'locationid',
] as const

export const vehicles = (count: number) =>
  Array.from({ length: count }, (_, id) => [
    `${id}`, `BN${id} XYZ`, 'Norvik', id % 40, 3, 'Harrow Haulage', `F${id}`, 'false', '2S;2D;2D;', id % 200,
  ])
