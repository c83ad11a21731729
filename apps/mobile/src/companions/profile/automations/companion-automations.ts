import { createStore } from '@/lib/store'
import type { RemoteText } from '@/resources/remote-text'
import {
  type CompanionProfileAction,
  type CompanionProfileData,
  type CompanionProfilePanel,
  panelOf,
} from '../profile-data'

interface CompanionAutomationRow {
  id: string
  title: RemoteText
  subtitle?: RemoteText
  on: boolean
}

const formOf = (data: CompanionProfileData | null): CompanionProfilePanel | null => {
  const panel = panelOf(data, 'automations')
  return panel?.action ? panel : null
}

/** What a companion does by itself; null when its computer doesn't let phones switch that. */
export function automationRows(data: CompanionProfileData | null): CompanionAutomationRow[] | null {
  const panel = formOf(data)
  return (
    panel &&
    (panel.entries ?? []).flatMap(({ id, title, subtitle }) => {
      const on = panel.values[id]
      return typeof on === 'boolean' ? [{ id, title, ...(subtitle && { subtitle }), on }] : []
    })
  )
}

interface AutomationPorts {
  read(): Promise<CompanionProfileData>
  run(actionId: string, input: object): Promise<unknown>
  confirm(action: CompanionProfileAction): Promise<boolean>
}

/** Switches them on and off, one at a time. */
export class CompanionAutomations {
  readonly state = createStore({
    data: null as CompanionProfileData | null,
    pending: null as string | null,
    hasFailed: false,
  })
  private readonly ports: AutomationPorts

  constructor(ports: AutomationPorts) {
    this.ports = ports
  }
  private change(more: Partial<ReturnType<typeof this.state.get>>): void {
    this.state.set((state) => ({ ...state, ...more }))
  }

  /** Rejects when they couldn't be read. */
  refresh = async (): Promise<void> => {
    try {
      this.change({ data: await this.ports.read(), hasFailed: false })
    } catch (error) {
      this.change({ hasFailed: true })
      throw error
    }
  }

  toggle = async (id: string, on: boolean): Promise<void> => {
    const action = formOf(this.state.get().data)?.action
    const mustAsk = !on && action?.confirmation
    if (!action || this.state.get().pending || (mustAsk && !(await this.ports.confirm(action)))) return
    // Another one may have been switched while the user was asked.
    if (this.state.get().pending) return
    this.change({ pending: id, hasFailed: false })
    await this.ports.run(action.id, { [id]: on }).catch(() => undefined)
    // The computer's copy tells what became of it, whether its answer came or not.
    await this.refresh().catch(() => undefined)
    const isDone = automationRows(this.state.get().data)?.find((row) => row.id === id)?.on === on
    this.change({ pending: null, ...(!isDone && { hasFailed: true }) })
  }
}
