import { markAddress, markEmpty, openSignOff, signOffColumns, storedSignOff, type SignOff } from '@/components/signOff'
import { database, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { oneDecoded } from '@/database/query'
import { encodeText } from '@/database/text'
import { changeJob } from '@/jobs/updates'
import type { CompanySettings } from '@/server/companySettings'

export interface AuditSignOff extends SignOff {
  /** Also empty if the company does not use this field. */
  additionalemail: string
  /** Whether the missing signature is marked. */
  lacksSignature: boolean
}

/** Gives null if the audit has left the device. */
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

/** Marks what is missing or wrong, and tells whether the form is complete. */
export function FieldsEntered(form: AuditSignOff): boolean {
  const areFilled = markEmpty(form)
  const isAddress = markAddress(form, 'additionalemail', form.additionalemail)
  form.lacksSignature = form.fitterssig === null
  return areFilled && isAddress && !form.lacksSignature
}

/** Stores the sign-off on the device. The server gets it with the next copy of the audit. */
export const SaveSignatureData = (auditId: string, form: AuditSignOff, on: Queries = database) =>
  changeJob(
    auditId,
    { ...storedSignOff(form), additionalEmailDestination: encodeText(form.additionalemail) || null },
    failure('SaveSignatureData', 'Failed to save signature data', 202, 'fleetauditsignatures'),
    on,
  )
