import { mistake, Refusal, type Asked } from './backOffice.ts'
import { samplePassword, sampleUser, sampleUsers, type SampleUser } from './sample/users.ts'

export interface Account extends SampleUser {
  password: string
  signedIn: boolean
}

/** An endpoint for signed-in users, which gets the account of the user who asks. */
export type UserEndpoint = (asked: Asked, user: Account) => unknown

type Body = Record<string, string | undefined>

/**
 * Knows who may sign in, who is signed in, and on which device. The first sample user is signed in from the start, so
 * that tests can call the server at once.
 */
export class Accounts {
  private readonly accounts: Account[] = sampleUsers.map(user => ({
    ...user,
    password: samplePassword,
    signedIn: user === sampleUser,
  }))

  holderOf({ query, body }: Asked): Account {
    const token = query.token ?? (body as Body | null)?.token ?? (body as Body | null)?.Token
    const account = this.accounts.find(account => account.signedIn && account.token === token)
    if (!account) throw new Refusal(401, 'Invalid token')
    return account
  }

  login({ body }: Asked) {
    const { userName, password, deviceUUID } = body as Body
    const account = this.accounts.find(({ name }) => name === userName?.toLowerCase())
    if (!account || password !== account.password) throw new Refusal(401, 'Wrong user name or password')
    if (account.refusal) throw new Refusal(...account.refusal)
    if (account.device && account.device !== deviceUUID) throw new Refusal(409, account.device)
    Object.assign(account, { device: deviceUUID, signedIn: true })
    return account.token
  }
}

export function signOut(account: Account) {
  Object.assign(account, { device: undefined, signedIn: false })
  return true
}

export function changePassword({ body }: Asked, account: Account) {
  const { oldPassword, newPassword, newPasswordConfirmation } = body as Body
  if (oldPassword !== account.password) throw mistake('The old password is wrong.')
  if (!newPassword || newPassword !== newPasswordConfirmation) throw mistake('The new passwords differ.')
  account.password = newPassword
  return 'Password changed'
}
