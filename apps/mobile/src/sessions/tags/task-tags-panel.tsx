/*
 * Shows the tags as a list, or as a form for one tag, inside a single scroll view, and feeds both
 * from one editor. The editor's store supplies the catalogue, the busy state and the error, and
 * the drag hook turns a carried row into a reorder call. Which page is open is kept here and
 * reported outwards, so that the frame can show the title and lead back.
 */
import { type ComponentProps, type ComponentRef, useEffect, useMemo, useRef, useState } from 'react'
import { ScrollView } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { TaskTag } from '@/labels/tasks/task-tags'
import { useStore } from '@/lib/use-store'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import type { RemoteSession } from '../store/remote-session'
import { TagForm } from './tag-form'
import { TagList } from './tag-list'
import type { useTaskTagsNativePage } from './task-tags-page'
import { useTagDrag } from './use-tag-drag'
import { useTaskTagsEditor } from './use-task-tags-editor'

interface PanelProps {
  session: RemoteSession
  /** The computer whose tags these are. */
  deviceId: string
  disabled: boolean
  onPageChange?: ReturnType<typeof useTaskTagsNativePage>['onPageChange']
  /** Of the frame around the panel, which scrolls as a whole. */
  scroll?: Omit<ComponentProps<typeof ScrollView>, 'ref'>
}

/** Puts a computer's tags on a task, and changes the tags themselves. Another task needs a panel of its own. */
export function TaskTagsPanel({ session, deviceId, disabled, onPageChange, scroll }: PanelProps) {
  const { t } = useTranslation()
  // Without a device id there is no computer to change anything on, so the panel can only be read.
  const isReadOnly = disabled || !deviceId
  const editor = useTaskTagsEditor(session, deviceId, isReadOnly)
  const { catalogue, isBusy, error } = useStore(editor.state)
  const [editing, setEditing] = useState<{ tag: TaskTag | null } | null>(null)
  const scroller = useRef<ComponentRef<typeof ScrollView>>(null)
  // The drag hook ends a drop when this array is replaced, so it must stay the same one through
  // renders that leave the catalogue alone.
  const order = useMemo(() => catalogue.map(({ id }) => id), [catalogue])
  const isLocked = isReadOnly || isBusy
  const drag = useTagDrag({
    ...{ order, isLocked, scroller },
    onDrop: (id, to, expectedOrder) => void editor.reorder(id, to, [...expectedOrder]),
  })
  const page = editing ? (editing.tag ? 'edit' : 'add') : null
  // The way back closes the form, and it is blocked while the editor is busy.
  useEffect(() => onPageChange?.(page, () => setEditing(null), isBusy), [onPageChange, page, isBusy])
  const edit = (tag: TaskTag | null) => {
    setEditing({ tag })
    // List and form share one scroller, so a form opened from far down would otherwise keep the
    // list's offset.
    scroller.current?.scrollTo({ y: 0, animated: false })
  }
  return (
    <ScrollView
      {...scroll}
      ref={scroller}
      scrollEventThrottle={16}
      onScroll={(event) => {
        // This handler replaces the one spread in from the frame, which therefore has to be called
        // by hand.
        scroll?.onScroll?.(event)
        drag.noteScroll(event.nativeEvent.contentOffset.y)
      }}
    >
      {editing ? (
        <TagForm {...{ editor }} tag={editing.tag} readOnly={isReadOnly} onDone={() => setEditing(null)} />
      ) : (
        <TagList {...{ editor, drag, isLocked }} onEdit={edit} />
      )}
      {error ? (
        <ErrorNotice
          accessibilityRole="alert"
          message={t(`taskTags.${error}`)}
          testID="taskTags.error"
          actions={
            editing ? null : (
              <ErrorNoticeAction primary busy={isBusy} label={t('taskTags.retry')} onPress={() => void editor.load()} />
            )
          }
        />
      ) : null}
    </ScrollView>
  )
}
