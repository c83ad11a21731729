/*
 * Turns an untyped setup request into the list of steps that the phone can carry out. A request
 * that isn't an open plugin setup gives an empty list; otherwise each step is matched to a
 * sign-in, a secret or a connection, and the request's own `remote…` flag must allow that kind. A
 * step that doesn't fit yields null and is left out without failing the others.
 */
import {
  type PluginConnectionPresentation,
  type PluginSecretPresentation,
  parsePluginConnectionPresentation,
  parsePluginSecretPresentation,
} from 'tamber-shared/plugin-channel/entries'
import { type PluginOauthAction, parsePluginOauthAction } from 'tamber-shared/plugin-channel/records'
import { asRecord, readFitting, readText, readTrimmed, type UnknownRecord } from '@/lib/read-record'

const CONNECTION_PREFIX = 'manage_connection:connection:'

/** A step of a plugin's setup that the user can do on the phone. */
export type PluginSetupNativeAction = {
  action: PluginOauthAction
  wispId: string
  title: string
  stepId: string
} & (
  | { kind: 'oauth' }
  | { kind: 'secret'; secret: PluginSecretPresentation }
  | { kind: 'connection'; connection: PluginConnectionPresentation }
)

/** The steps for which the computer takes the phone's help. */
export function mobilePluginSetupActions(request: UnknownRecord): PluginSetupNativeAction[] {
  const wisp = asRecord(request.wisp)
  const wispId = readText(wisp?.id)
  const wispName = readText(wisp?.name)
  if (request.kind !== 'plugin_setup' || request.terminal === true || wispId === null || wispName === null) return []
  // The place is noted before any step is dropped, so the fallback id `step-2` keeps meaning the
  // third step of the request.
  const steps = Array.isArray(request.steps)
    ? request.steps.map((step, place) => ({ step: asRecord(step), place }))
    : []
  return readFitting(steps, (entry) => {
    const { step, place } = entry as (typeof steps)[number]
    const offered = asRecord(step?.action)
    const title = readText(step?.title)
    const description = readText(step?.description)
    // A failed step counts as open, so the user can try it again.
    const isOpen = step?.phase === 'pending' || step?.phase === 'failed'
    // The request's revision goes into the action as the one the phone has seen, so actions have
    // to be built anew when the request changes.
    const action = parsePluginOauthAction({
      requestId: request.requestId,
      actionId: offered?.id,
      expectedRevision: request.revision,
    })
    if (!step || !offered || !isOpen || !action || title === null || description === null) return null
    const own = { action, wispId, title, stepId: readTrimmed(step.id) ?? `step-${place}` }
    if (offered.kind === 'oauth_connect' && request.remoteOauth === true) return { ...own, kind: 'oauth' }
    const about = { wispName, title, description, intro: readText(request.intro) ?? '' }
    try {
      if (offered.kind === 'inline_form' && request.remoteSecret === true) {
        const secret = secretOf(offered, about)
        return secret && { ...own, kind: 'secret', secret }
      }
      const isConnection = offered.kind === 'manage_connection' && action.actionId.startsWith(CONNECTION_PREFIX)
      if (!isConnection || request.remoteConnection !== true) return null
      // What follows the prefix is the key: `manage_connection:connection:abc` gives `abc`.
      const connectionKey = action.actionId.slice(CONNECTION_PREFIX.length)
      return { ...own, kind: 'connection', connection: parsePluginConnectionPresentation({ ...about, connectionKey }) }
    } catch {
      // The card says that this step is done on the computer.
      return null
    }
  })
}

function secretOf(offered: UnknownRecord, about: object): PluginSecretPresentation | null {
  const fields = asRecord(offered.form)?.fields
  // The phone's form has one secret input, so a form with no field or with two is refused here.
  const field = Array.isArray(fields) && fields.length === 1 ? asRecord(fields[0]) : null
  if (!field) return null
  return parsePluginSecretPresentation({
    ...about,
    fieldLabel: field.label,
    fieldDescription: readText(field.description) ?? '',
    maxLength: field.maxLength,
  })
}
