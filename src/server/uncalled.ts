// Nothing calls these today. They stay because the company's people know them by name; each works and is tested.
// One that gets a caller moves to the file that has its like.

import { endpoint } from './endpoint'
import { CallFailed } from './failures'
import { linkToParent, newJobFields, type NewJob, type NewJobReply } from './jobs'
import { callServer, type Field } from './transport'
import type { KorvelVehicleRecord } from './vehicles'

const updatePassword = endpoint<
  unknown,
  [token: string, oldPassword: string, newPassword: string, newPasswordConfirmation: string]
>('/TabletAPI/UpdateUserPassword', ['apicommon', 'UpdateUserPasword'], {
  form: 'form',
  token: null,
  answer: 'marked',
  fields: (token, oldPassword, newPassword, newPasswordConfirmation) => ({
    token,
    oldPassword,
    newPassword,
    newPasswordConfirmation,
  }),
})

/** The message is the server's reason, for the person to read. */
export class PasswordRefused extends Error {}

const refusalOf = ({ status, messages }: CallFailed) =>
  `Error: ${status}. ${messages.ExceptionMessage ?? messages.Message ?? ''}`

export async function UpdateUserPasword(...values: Parameters<typeof updatePassword>) {
  try {
    return await updatePassword(...values)
  } catch (error) {
    throw error instanceof CallFailed ? new PasswordRefused(refusalOf(error)) : error
  }
}

const initiateAudit = endpoint<NewJobReply | 0, [job: NewJob, locationId: Field]>(
  '/TabletAPI/InitiateTabletFleetAudit',
  ['fleetauditmain', 'InitiateTabletFleetAudit'],
  { fields: (job, locationId) => newJobFields(job, { InspectionLocationId: locationId }) },
)

export const InitiateTabletFleetAudit = async (job: NewJob, locationId: Field) =>
  linkToParent(await initiateAudit(job, locationId), job)

export const UpdateKorvelStock = (stockLevels: unknown) =>
  callServer<unknown>(
    { path: '/TabletAPI/UpdateCompanyStockLevel_ByUserId', form: 'address', body: stockLevels },
    'apicommon',
    'UpdateKorvelStock',
  )

export const GetKorvelVehicleIdByReg = endpoint<number, [vrm: string]>(
  '/KorvelAPI/GetVehicleDetails_ForVRM',
  ['apicommon', 'GetKorvelVehicleIdByReg'],
  { fields: vrm => ({ vrm }), take: (vehicle: KorvelVehicleRecord | null) => vehicle?.vehicleId ?? 0 },
)
