import { useState } from 'react'
import { BotGroupCreateSheet } from '@/chat/create/create-group-sheet'
import { CompanionCreateSheet } from '@/companions/create/companion-create-sheet'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { useHomeRoster } from '../../data/roster/home-roster'
import { TEAMMATE_COLLECTION_ID } from '../../data/roster/teammate-roster'
import type { TeammateEntry } from './teammate-entries'
import { TeammatesSheet } from './teammates-sheet'
import { useOpenTeammate } from './use-open-teammate'

type NewKind = 'bot' | 'group'
/** The list of all teammates, or the form for a new one or a new group on a computer. */
export type AskedTeammates = { kind: 'all' } | { kind: NewKind; host: RemoteResourceTarget }

interface SheetsProps {
  /** Null while none of them is open. */
  asked: AskedTeammates | null
  entries: readonly TeammateEntry[]
  onAsk(asked: AskedTeammates | null): void
}

/** What the home opens of its teammates. */
export function TeammateSheets({ asked, entries, onAsk }: SheetsProps) {
  const known = useHomeRoster()
  const { open, openGroup, openCreatedTeammate } = useOpenTeammate()
  // While a form slides away it still belongs to its computer.
  const [hosts, setHosts] = useState<Partial<Record<NewKind, RemoteResourceTarget>>>({})
  if (asked && asked.kind !== 'all' && hosts[asked.kind] !== asked.host) {
    setHosts({ ...hosts, [asked.kind]: asked.host })
  }
  const close = () => onAsk(null)
  if (!known) return null
  const { bot, group } = hosts
  return (
    <>
      <TeammatesSheet
        {...known.roster}
        isOnline={known.groups.isOnline}
        entries={entries}
        visible={asked?.kind === 'all'}
        onClose={close}
        onOpen={open}
        onAsk={onAsk}
      />
      {bot ? (
        <CompanionCreateSheet
          {...bot}
          collectionId={TEAMMATE_COLLECTION_ID}
          visible={asked?.kind === 'bot'}
          onClose={close}
          onCreated={(created) => openCreatedTeammate(bot, created)}
        />
      ) : null}
      {group ? (
        <BotGroupCreateSheet
          visible={asked?.kind === 'group'}
          host={group}
          onClose={close}
          onCreated={(groupId) => openGroup(group, groupId)}
        />
      ) : null}
    </>
  )
}
