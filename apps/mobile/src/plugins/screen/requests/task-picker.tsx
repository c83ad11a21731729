/*
 * Lists the open tasks of one computer and reports the id of the one the user presses. Each
 * opening, change of computer or retry clears the old rows and asks for the list again, and
 * answers to an earlier request are dropped. The picker holds the request and its state, while the
 * view below it only filters and draws what it is given.
 */
import { useEffect, useReducer, useState } from 'react'
import { FlatList } from 'react-native'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord, readFitting, readName, readText } from '@/lib/read-record'
import { spacing } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { Spinner } from '@/ui/notices/spinner'
import { SearchField } from '@/ui/text/search-field'
import { PluginNotice } from '../../management/plugin-notice'

/**
 * The search looks only through the rows that were fetched, so a task left out by this limit
 * cannot be found by typing its title.
 */
const MOST_TASKS = 500
interface TaskRow {
  id: string
  title: string
  preview?: string
}

/**
 * Gives null for a value without an id or a title, for a task that is not active and for one whose
 * role is worker. An empty preview is left out of the row.
 */
function readTask(value: unknown): TaskRow | null {
  const task = asRecord(value)
  const id = readName(task?.id)
  const title = readText(task?.title)
  const isOpen = task?.status === 'active' && task.brumeRole !== 'worker'
  const preview = readName(task?.preview)
  return id && title !== null && isOpen ? { id, title, ...(preview && { preview }) } : null
}

interface PickerProps {
  deviceId: string
  visible: boolean
  onClose: () => void
  onSelect: (sessionId: string) => void
}

/** The open tasks of a computer, to hand one of them to a plugin. */
export function PluginTaskPicker({ deviceId, visible, onClose, onSelect }: PickerProps) {
  const { invoke } = useDeviceLinkOperations()
  const [query, setQuery] = useState('')
  const [rows, setRows] = useState<TaskRow[]>([])
  const [state, setState] = useState<'loading' | 'ready' | 'failed'>('loading')
  // The count itself is never shown. Raising it changes a dependency of the effect, which then
  // cleans up and asks again.
  const [attempt, retry] = useReducer((count: number) => count + 1, 0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads anew
  useEffect(() => {
    if (!visible) return
    const owner = getMobileAuthOwner()
    // Belongs to this run of the effect alone: its cleanup sets it to false, so a slow answer for
    // the previous computer cannot replace the rows of the present one.
    let isLatest = true
    const isWanted = () => isLatest && isMobileAuthOwnerCurrent(owner)
    const preSend = () => {
      if (!isWanted()) throw new Error('PLUGIN_TASK_PICKER_CLOSED')
    }
    // The spinner and the failure notice are drawn only when the list is empty, so old rows would
    // hide both.
    setRows([])
    setQuery('')
    setState('loading')
    invoke(deviceId, 'local-db:sessions:list', [MOST_TASKS, 'active', { includePinned: true, fresh: true }], {
      preSend,
    }).then(
      (tasks) => {
        if (!isWanted()) return
        setRows(readFitting(tasks, readTask))
        setState('ready')
      },
      () => isWanted() && setState('failed'),
    )
    return () => {
      isLatest = false
    }
  }, [visible, deviceId, invoke, attempt])
  const view = { visible, query, rows, state, onChangeQuery: setQuery, onRetry: retry, onClose, onSelect }
  return <PluginTaskPickerView {...view} />
}

interface ViewProps extends Omit<PickerProps, 'deviceId'> {
  query: string
  rows: readonly TaskRow[]
  state: 'loading' | 'ready' | 'failed'
  onChangeQuery: (query: string) => void
  onRetry: () => void
}

export function PluginTaskPickerView(props: ViewProps) {
  const { visible, query, rows, state, onChangeQuery, onRetry, onClose, onSelect } = props
  const { t } = useTranslation()
  // An empty query is part of every title and so keeps all rows. Case is ignored: "METER" finds
  // "Read the meter".
  const shown = rows.filter(({ title }) => title.toLocaleLowerCase().includes(query.toLocaleLowerCase()))
  // Rows that exist but were all filtered out get a different text from a computer without open
  // tasks.
  const empty = t(rows.length > 0 ? 'plugins.noMatchingTasks' : 'plugins.noTasks')
  // What stands in the empty list, by state. A retry from the failure notice brings back the
  // spinner, since the new attempt sets the state to loading.
  const other = {
    loading: <Spinner />,
    failed: (
      <PluginNotice
        compact
        title={t('plugins.loadFailed')}
        actions={[{ label: t('plugins.retry'), onPress: onRetry }]}
      />
    ),
    ready: <ContextSheetNote text={empty} />,
  }
  return (
    <ContextSheet
      visible={visible}
      title={t('plugins.chooseTask')}
      onClose={onClose}
      pinnedTop={
        <SearchField
          label={t('plugins.searchTasks')}
          value={query}
          onChange={onChangeQuery}
          style={{ marginBottom: spacing.sm }}
          testID="plugins.taskSearch"
        />
      }
      renderScrollContent={(scroll) => (
        <FlatList
          {...scroll}
          data={shown}
          keyExtractor={({ id }) => id}
          renderItem={({ item }) => (
            <ContextSheetRow
              label={item.title}
              detail={item.preview}
              detailLines={2}
              onPress={() => onSelect(item.id)}
              testID="plugins.task"
            />
          )}
          ListEmptyComponent={other[state]}
        />
      )}
      testID="plugins.taskPicker"
    />
  )
}
