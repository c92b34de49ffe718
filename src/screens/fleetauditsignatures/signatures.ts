import { markEmpty, openSignOff, timesOf, type SignOff } from '@/components/signOff'
import { database, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { oneDecoded } from '@/database/query'
import { encodeText } from '@/database/text'
import { session } from '@/device/stores'
import { changeJob } from '@/jobs/updates'
import type { CompanySettings } from '@/server/companySettings'

export interface AuditSignOff extends SignOff {
  fittersname: string
  /** A PNG data text; null while the pad is blank. */
  fitterssig: string | null
  additionalemail: string
  /** It was asked for, and is not there. */
  lacksSignature: boolean
}

export async function LoadSignatureData(auditId: string, settings: CompanySettings): Promise<AuditSignOff | null> {
  const audit = await oneDecoded(database.selectFrom('jobs').select([
    'starteddate', 'completeddate', 'totalminutesworked', 'fittername', 'fittersignatureimage', 'additionalEmailDestination',
  ]).where('id', '=', auditId), failure('LoadSignatureData', 'Failed to read signature data', 203, 'fleetauditsignatures'))
  return audit && {
    ...openSignOff(audit, true),
    fittersname: audit.fittername || (session.get('username') ?? ''),
    fitterssig: audit.fittersignatureimage || null,
    additionalemail: settings.EnableAdditionalEmailDestinations ? audit.additionalEmailDestination ?? '' : '',
    lacksSignature: false,
  }
}

/** Marks all that is missing; gives whether nothing is. */
export function FieldsEntered(form: AuditSignOff): boolean {
  const areFilled = markEmpty(form, {
    starttime: form.starttime, completedtime: form.completedtime, totalminutesworked: form.totalminutesworked, fittersname: form.fittersname.trim(),
  })
  const isAddress = !form.additionalemail || form.additionalemail.includes('@')
  if (isAddress) form.marks.delete('additionalemail')
  else form.marks.add('additionalemail')
  form.lacksSignature = form.fitterssig === null
  return areFilled && isAddress && !form.lacksSignature
}

/** It goes to the server with the audit's next copy. */
export const SaveSignatureData = (auditId: string, form: AuditSignOff, on: Queries = database) =>
  changeJob(auditId, {
    ...timesOf(form), fittername: encodeText(form.fittersname), fittersignatureimage: form.fitterssig, signaturestimestamp: Date.now(),
    additionalEmailDestination: encodeText(form.additionalemail) || null,
  }, failure('SaveSignatureData', 'Failed to save signature data', 202, 'fleetauditsignatures'), on)
