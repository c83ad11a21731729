/*
 * Turns a permission mode's id into an icon and translated texts, and an accent into a colour of
 * the palette. Texts are looked up at each call, so they follow the language then in use.
 */
import { Braces, ClipboardList, Hand, LockOpen, type LucideIcon, Shield, Sparkles } from 'lucide-react-native'
import { i18n } from '@/i18n/i18n'
import type { Palette } from '@/theme/palettes'

export type PermissionAccent = 'neutral' | 'auto' | 'bypass'
export interface PermissionPresentation {
  icon: LucideIcon
  label: string
  description: string
  accent: PermissionAccent
}

/**
 * `label` and `description` are the last parts of translation keys, not texts: `bypassPermissions`
 * leads to `interaction.permission.mode.bypass`. `default` and `ask` read alike on purpose of the
 * shared entry values.
 */
const KNOWN: Record<string, { icon: LucideIcon; label: string; description: string }> = {
  default: { icon: Hand, label: 'default', description: 'default' },
  ask: { icon: Hand, label: 'default', description: 'default' },
  acceptEdits: { icon: Braces, label: 'acceptEdits', description: 'acceptEdits' },
  plan: { icon: ClipboardList, label: 'plan', description: 'plan' },
  auto: { icon: Sparkles, label: 'auto', description: 'auto' },
  bypassPermissions: { icon: LockOpen, label: 'bypass', description: 'bypass' },
}

/** How a mode is told to people. One that the phone doesn't know comes with its computer's own name. */
export function permissionPresentation(id: string, fallbackLabel = ''): PermissionPresentation {
  // Ids come from outside, and a plain lookup of one like `toString` would find a member of the
  // object's prototype.
  const known = Object.hasOwn(KNOWN, id) ? KNOWN[id] : undefined
  // An empty fallback label gives way to the id, so the row still has a name.
  if (!known) return { icon: Shield, label: fallbackLabel || id, description: '', accent: 'neutral' }
  return {
    icon: known.icon,
    label: i18n.t(`interaction.permission.mode.${known.label}`),
    description: i18n.t(`interaction.permission.description.${known.description}`),
    accent: 'neutral',
  }
}

export function permissionAccentColor(accent: PermissionAccent, colors: Palette): string {
  if (accent === 'auto') return colors.permAutoAccent
  return accent === 'bypass' ? colors.statusAccent : colors.textSecondary
}
