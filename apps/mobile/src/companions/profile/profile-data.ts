import type { RemoteResource } from '@/resources/remote-resource'
import type { RemoteText } from '@/resources/remote-text'

/** One input of a form. */
export interface CompanionProfileField {
  readonly id: string
  readonly label: RemoteText
  readonly kind: 'text' | 'multiline' | 'toggle' | 'select'
  readonly required: boolean
  readonly options?: readonly { readonly value: string; readonly label: RemoteText }[]
}
/** A form or a button that the computer can run. */
export interface CompanionProfileAction {
  readonly id: string
  readonly label: RemoteText
  readonly fields: readonly CompanionProfileField[]
  readonly disabled: boolean
  readonly tone: 'destructive' | 'neutral'
  readonly confirmation?: { readonly title: RemoteText; readonly body?: RemoteText; readonly confirmLabel?: RemoteText }
}
/** Leads to another page of the same companion. */
export interface CompanionProfileEntry {
  readonly id: string
  readonly title: RemoteText
  readonly resourceId: string
  readonly subtitle?: RemoteText
  readonly timestamp?: number
}
/** What a form's fields hold: a switch a flag, everything else a text. */
export type FormValues = Readonly<Record<string, string | boolean>>

export interface CompanionProfilePanel {
  readonly id: string
  readonly text: string
  readonly values: FormValues
  readonly action?: CompanionProfileAction
  readonly entries?: readonly CompanionProfileEntry[]
  readonly portraits?: readonly { readonly value: string; readonly uri: string }[]
  readonly primitive?: string
  readonly title?: RemoteText
  readonly count?: number
  readonly followsDefault?: boolean
  readonly query?: string
  readonly placeholder?: RemoteText
  readonly invitationAvailable?: boolean
  readonly dismissAction?: CompanionProfileAction
  readonly acceptsModelSelection?: true
  readonly creationModelChain?: string
}
/** A page as its computer describes it: the phone has no fixed ones. */
export interface CompanionProfileData {
  readonly resource: RemoteResource
  readonly panels: readonly CompanionProfilePanel[]
}

export const panelOf = (data: CompanionProfileData | null, id: string): CompanionProfilePanel | undefined =>
  data?.panels.find((panel) => panel.id === id)

/** Whether a form says something else than its computer does. */
export const profileFormDirty = ({ action, values: own }: CompanionProfilePanel, values: FormValues): boolean =>
  action?.fields.some(({ id }) => (values[id] ?? '') !== (own[id] ?? '')) ?? false

interface CompanionEditorSection {
  readonly key: string
  readonly title?: RemoteText
  readonly panels: readonly CompanionProfilePanel[]
}

/** What has a title and nothing to press stands alone below it; the rest shares a box. */
export function companionEditorSections(panels: readonly CompanionProfilePanel[]): CompanionEditorSection[] {
  const sections: { key: string; title?: RemoteText; panels: CompanionProfilePanel[] }[] = []
  for (const panel of panels) {
    const last = sections.at(-1)
    if (panel.title !== undefined && !panel.action)
      sections.push({ key: panel.id, title: panel.title, panels: [panel] })
    else if (last && last.title === undefined) last.panels.push(panel)
    else sections.push({ key: panel.id, panels: [panel] })
  }
  return sections
}
