/*
 * Turns a plugin's consent question into translated strings that a view can show as they are. The
 * facts decide the shape: an update lists added and then removed rights, a count of unchanged ones
 * and the version step, while any other kind lists its permissions plainly. Parts that don't apply
 * come back undefined, so the caller has to leave them out.
 */
import type { PluginManagementConsent, PluginPermission } from 'tamber-shared/plugin-records/management'
import type { Translate } from '@/i18n/translator'

const KEY = 'plugins.management'
/**
 * Drops null, undefined, false and empty strings before joining, so an absent label leaves no
 * stray separator: ['A', undefined, 'B'] becomes 'A · B'.
 */
const present = (parts: readonly (string | null | undefined | false)[]) => parts.filter(Boolean).join(' · ')

/** What the user reads before a plugin gets its rights. */
export function pluginConsentPresentation(consent: PluginManagementConsent, t: Translate) {
  const { facts, trust, purpose } = consent
  const wordsOf = (key: string, values?: Record<string, string>, fallback = '') =>
    t(`${KEY}.permissions.${key}`, { ...values, defaultValue: fallback })
  // The title falls back to the permission's kind when its label has no translation. A missing
  // detail text falls back to '' and is filtered out, so no blank paragraph stands before the
  // plugin's own detail.
  const entry = ({ labelKey, labelArgs, kind, detailKey, detailArgs, detail }: PluginPermission, change?: string) => {
    const title = wordsOf(labelKey, labelArgs, kind)
    const explained = [detailKey && wordsOf(detailKey, detailArgs), detail].filter(Boolean).join('\n\n')
    return { title: change ? `${t(`${KEY}.permissions.${change}`)} · ${title}` : title, detail: explained }
  }
  // Kept in a const so that TypeScript still narrows `facts` to the update shape wherever it is
  // tested below.
  const isUpdate = facts.kind === 'update'
  const isAboutUi = purpose === 'ui-capability'
  return {
    title: `${facts.name} · ${facts.version}`,
    identity: facts.wispId,
    trust: trust && t(`${KEY}.trust.${trust}`),
    origin: present([
      t(`plugins.notice.consentOrigin.${consent.origin}`),
      consent.originLabel,
      t(`plugins.notice.initiator.${consent.initiator}`),
      purpose && t(isAboutUi ? 'plugins.uiApproval.purpose' : 'plugins.notice.taskCapability'),
    ]),
    version: isUpdate ? t(`${KEY}.versionChange`, { previous: facts.previousVersion, next: facts.version }) : undefined,
    permissions: isUpdate
      ? [
          ...facts.added.map((added) => entry(added, 'added')),
          ...facts.removed.map((removed) => entry(removed, 'removed')),
        ]
      : facts.permissions.map((permission) => entry(permission)),
    unchanged: isUpdate ? t(`${KEY}.permissions.unchanged`, { count: facts.unchangedCount }) : undefined,
    oauth: isUpdate && facts.builtinOauthClientChanged ? t(`${KEY}.oauthChanged`) : undefined,
  }
}
