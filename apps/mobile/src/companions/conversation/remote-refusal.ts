import { errorCode, errorMessage } from '@/lib/coded-error'

const BRACKETED = /^(?:Error invoking remote method '[^']*': Error: )?\[([A-Z\d_]+)\]/
const TOO_OLD = ['UNSUPPORTED_CAPABILITY', 'CHANNEL_NOT_ALLOWED', 'DEVICE_LINK_CHANNEL_NOT_ALLOWED']

/** The computer's program is older than what it was asked for. */
export function isHostTooOld(failure: unknown): boolean {
  const own = errorCode(failure)
  const code = own && own !== 'IPC_ERROR' ? own : BRACKETED.exec(errorMessage(failure))?.[1]
  return TOO_OLD.includes(code ?? '')
}
