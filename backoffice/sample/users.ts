import { companySettings } from './lists.ts'

export interface SampleUser {
  userId: number
  name: string
  FirstName: string
  LastName: string
  settings: Partial<typeof companySettings>
  /** The server's answer to a sign-in with the right password. Without it the user is signed in. */
  refusal?: readonly [status: number, text: string]
  /** The account is locked to this device from the start. */
  device?: string
  /** Each sign-in after the first finds changed lists. */
  hasNews?: boolean
  token: string
}

/** The middle part of a token says whose it is. */
const tokenOf = (holder: { userId: number; name?: string }) =>
  `sample.${Buffer.from(JSON.stringify(holder)).toString('base64url')}.token`

const refused = (status: number, text: string) => ({ settings: companySettings, refusal: [status, text] as const })

/** All sample users have this password. */
export const samplePassword = 'tyres'

/** Each user shows another case. README.md says which. */
export const sampleUsers: SampleUser[] = (
  [
    ['sam.hartley', 'Sam', 'Hartley', { settings: companySettings }],
    [
      'ida.brook',
      'Ida',
      'Brook',
      { settings: { ...companySettings, CompanyHasLiveStock: true, LocationHasLiveStock: true } },
    ],
    ['tom.vance', 'Tom', 'Vance', { settings: { ...companySettings, CompanyHasLiveStock: true } }],
    ['una.pell', 'Una', 'Pell', { settings: {} }],
    ['max.orrin', 'Max', 'Orrin', refused(402, 'Account not active')],
    ['eva.lund', 'Eva', 'Lund', refused(403, 'KT-4410-77')],
    ['ned.garrow', 'Ned', 'Garrow', refused(403, '"Unsupported app version. Please install the latest one."')],
    ['joy.marsh', 'Joy', 'Marsh', { settings: companySettings, device: 'KT-2093-15' }],
    ['rob.tully', 'Rob', 'Tully', refused(500, 'An error has occurred.')],
  ] as const
).map(([name, FirstName, LastName, details], place) => {
  const userId = place + 1
  return { userId, name, FirstName, LastName, token: tokenOf({ userId }), ...details }
})

sampleUsers.push(
  {
    userId: 11,
    name: 'kim.ashby',
    FirstName: 'Kim',
    LastName: 'Ashby',
    token: tokenOf({ userId: 11 }),
    settings: { ...companySettings, ShowQuestions_Start: true, ShowQuestions_End: true },
  },
  {
    userId: 12,
    name: 'lee.marlow',
    FirstName: 'Lee',
    LastName: 'Marlow',
    token: tokenOf({ userId: 12 }),
    settings: { ...companySettings, CompanyHasLiveStock: true, LocationHasLiveStock: true },
  },
  {
    userId: 10,
    name: 'zoe.bozek',
    FirstName: 'Zoë',
    LastName: 'Božek',
    settings: companySettings,
    hasNews: true,
    // This name makes a token with "-" and "_", which plain base64 does not have.
    token: tokenOf({ userId: 10, name: 'Zoë Božek' }),
  },
)

export const sampleUser = sampleUsers[0]!
export const sampleToken = sampleUser.token
