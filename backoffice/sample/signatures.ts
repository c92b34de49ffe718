/**
 * Builds the signature fields of sample data, with pictures that are joined once as data URLs and
 * shared by the results.
 */
const png = (...content: string[]) => `data:image/png;base64,${content.join('')}`

/**
 * The pieces are parts of one base64 text, so their order matters and nothing may come between
 * them.
 */
const fitter = png(
  'iVBORw0KGgoAAAANSUhEUgAAAGAAAAAgAQAAAADFu0D5AAAAwklEQVR42qXQsQ6CMBAG4J8wwCQSV0NfgZGB5F5F4+Dq6AQYBxlIeAEfhjigj4ExccatQ8OZYkFWY7ev11zvP/',
  'Dk4H80NEElsnTEyQNhgFcGARLrA1HTMo4gbQ2qqUii/Q78ANMzzdlX65bvPW7sdxvFL4NFtx2Q64o0zwoO1arlY9/6rLtZ0jH/xHMFCHBZisBNLAmLNWYEBkhPcBUZVaFr97NdRJVm',
  'oCFcA8c2ESSZe40Wzjf2AWKEsifbUeLnjb4BhnAh+4r8/N4AAAAASUVORK5CYII=',
)
const driver = png(
  'iVBORw0KGgoAAAANSUhEUgAAAGAAAAAgAQAAAADFu0D5AAAAoklEQVR42rXQMQ6CQBBG4VEKSlq6ieEg65H0Aq5UdnIEroKh0M4zEC+whGYLss8sQaG1cDLNV/3JE1Yn/0C5QhC7YM',
  'xnBAv+ZAhmhgu6oEMJOuNFDVmEgfsXSnqhKkkjMp9UXEUnJE2hPPJtgTDuN73S2PMu4pA5ww13jABvaMHPsBOs4MHFJUazQlChJ/4TUBm6L2pxLQyfBi5dBRmznyO+AYbKTy+KnBi7',
  'AAAAAElFTkSuQmCC',
)

/**
 * A result has either the driver's name, image and role or the mark that no driver was there. The
 * fields of the other case are absent, not null.
 */
export const signed = (byDriver: boolean) => ({
  signature_FitterName: 'Sam Hartley',
  signatureImage_Fitter: fitter,
  signature_Timestamp: '2026-12-20T09:40:00',
  certifiedGoods: true,
  ...(byDriver
    ? { signature_DriverName: 'Lee Marsh', signatureImage_Driver: driver, signature_CustomerRole: 'Driver' }
    : { signature_DriverNotAvailable: true }),
})
