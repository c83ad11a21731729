import { redactSensitiveText } from '@/lib/redaction'

/** What the agent is asked when the user wants an error looked into. Secrets in it stay on the phone. */
export function buildErrorDiagnosisPrompt(
  t: (key: string, parameters: Record<string, string>) => string,
  sessionUrl: string,
  diagnosis: { message: string; details: string; reason?: string | null },
): string {
  const clean = (text: string) => redactSensitiveText(text).trim()
  const { reason } = diagnosis
  const details = clean(diagnosis.details) + (reason ? `\nreason: ${clean(reason)}` : '')
  return t('session.tail.diagnosePrompt', { sessionUrl, message: clean(diagnosis.message), details })
}
