import type { CallFailed } from '@/server/failures'
import type { signInTexts } from './texts'

/** What a refused login shows: a line above the fields, or a dialog that has to be read. */
export interface Refusal {
  warning?: string
  alert?: string
}

export function refusalOf({ status, request }: CallFailed, texts: typeof signInTexts.english): Refusal {
  const answer = request.responseText
  switch (status) {
    case 400:
    case 401:
      return { warning: texts.warning_invaliddetails }
    case 402:
      return { warning: texts.warning_accountnotactive }
    case 403:
      return {
        warning: /unsupported/i.test(answer)
          ? answer.replaceAll('"', '')
          : texts.warning_lockedtoanotherdevice.replace('$serial', () => answer),
      }
    case 409: {
      const where = texts.translation_LockedToDevice_Message_Part2.replace('{$serial}', () => answer)
      return { alert: `${texts.translation_LockedToDevice_Message_Part1}\n\n${where}` }
    }
    case 0:
    case 404:
    case 503:
      return { warning: texts.warning_nonetworkconnection }
    case 500:
      return { warning: 'Internal Server Error. Code 500' }
    default:
      return {}
  }
}
