/*
 * Works out which messages of the shown conversation can go into a shared picture and hands their
 * ids to the select-all button.
 */
import { useMemo } from 'react'
import { useStore } from '@/lib/use-store'
import { collectShareableIds } from '../../share-image/records/collect-share-messages'
import { ShareSelectAllButton } from '../../share-image/selection/share-select-all-button'
import { useSessionScreen } from '../session-screen-context'
import { isGroupShared } from './ticked-messages'

/** Stands in the header while messages are ticked. */
export function SelectAllMessages() {
  const { conversation, isSharing } = useSessionScreen()
  const items = useStore(conversation, (shown) => shown?.items)
  // No conversation counts as an empty list, and ids are collected anew only when the items
  // change.
  const ids = useMemo(() => collectShareableIds(items ?? [], isGroupShared), [items])
  return <ShareSelectAllButton busy={useStore(isSharing)} shareableIds={ids} />
}
