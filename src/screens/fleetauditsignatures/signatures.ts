import { markAddress, markEmpty, openSignOff, signOffColumns, storedSignOff, type SignOff } from '@/components/signOff'
import { database, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { oneDecoded } from '@/database/query'
import { encodeText } from '@/database/text'
import { changeJob } from '@/jobs/updates'
import type { CompanySettings } from '@/server/companySettings'

export interface AuditSignOff extends SignOff {
  /** Empty, too, where the company has none. */
  additionalemail: string
  /** It was asked for, and is not there. */
  lacksSignature: boolean
}

/** Null where the audit has left the device. */
export async function LoadSignatureData(auditId: string, settings: CompanySettings): Promise<AuditSignOff | null> {
  const audit = await oneDecoded(
    database
      .selectFrom('jobs')
      .select([...signOffColumns, 'additionalEmailDestination'])
      .where('id', '=', auditId),
    failure('LoadSignatureData', 'Failed to read signature data', 203, 'fleetauditsignatures'),
  )
  return (
    audit && {
      ...openSignOff(audit, true),
      additionalemail: (settings.EnableAdditionalEmailDestinations && audit.additionalEmailDestination) || '',
      lacksSignature: false,
    }
  )
}

/** Marks all that is missing; gives whether nothing is. */
export function FieldsEntered(form: AuditSignOff): boolean {
  const areFilled = markEmpty(form)
  const isAddress = markAddress(form, 'additionalemail', form.additionalemail)
  form.lacksSignature = form.fitterssig === null
  return areFilled && isAddress && !form.lacksSignature
}

/** The server has it with the next copy of the audit. */
export const SaveSignatureData = (auditId: string, form: AuditSignOff, on: Queries = database) =>
  changeJob(
    auditId,
    { ...storedSignOff(form), additionalEmailDestination: encodeText(form.additionalemail) || null },
    failure('SaveSignatureData', 'Failed to save signature data', 202, 'fleetauditsignatures'),
    on,
  )
