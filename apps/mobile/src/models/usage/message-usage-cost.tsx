/*
 * Shows a turn's cost as a pressable label and fetches its breakdown once the sheet is opened. The
 * outer component keys everything by device, session and message, so another message starts with
 * fresh state. The middle one holds whether the sheet is open and counts the openings; the
 * innermost asks the device and holds the rows. Those rows are undefined until an answer arrives
 * and null when there is no breakdown to show.
 */
import { useEffect, useReducer, useState } from 'react'
import type { StyleProp, TextStyle } from 'react-native'
import { HOST } from 'tamber-shared/channels'
import { normalizeUsageCostRows } from 'tamber-shared/conversation/usage-costs'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord } from '@/lib/read-record'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { Text } from '@/ui/text/text'
import { type ShownCostRows, UsageCostDetails } from './usage-cost-details'

interface CostProps {
  label: string
  accessibilityLabel: string
  deviceId?: string
  sessionId?: string
  /** The message whose turn it is about. */
  clientId: string
  style?: StyleProp<TextStyle>
}

/** What a turn cost; a press tells for what. */
export function MessageUsageCost(props: CostProps) {
  // Another message's sheet must not stay open over this one.
  return <TurnCost key={JSON.stringify([props.deviceId, props.sessionId, props.clientId])} {...props} />
}

function TurnCost({ label, accessibilityLabel, style, ...turn }: CostProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // Serves as the key of the details: each press mounts them anew, so they start without the rows
  // of the last opening and ask again.
  const [opening, countOpening] = useReducer((count: number) => count + 1, 0)
  const open = () => {
    countOpening()
    setOpen(true)
  }
  return (
    <>
      <Touchable
        accessibilityRole="button"
        accessibilityLabel={accessibilityLabel}
        hitSlop={12}
        onPress={open}
        testID="message.cost"
      >
        <Text style={style}>{label}</Text>
      </Touchable>
      <MountOnFirstOpen open={isOpen}>
        {() => (
          <ContextSheet
            visible={isOpen}
            title={t('message.usageCost.title')}
            onClose={() => setOpen(false)}
            testID="message.costSheet"
          >
            {/* A figure that changes while it is looked at has another reason, too. */}
            <TurnCostDetails key={opening} {...turn} isOpen={isOpen} revision={label} />
          </ContextSheet>
        )}
      </MountOnFirstOpen>
    </>
  )
}

interface DetailsProps extends Pick<CostProps, 'deviceId' | 'sessionId' | 'clientId'> {
  isOpen: boolean
  /**
   * The label shown on the button; when it changes while the sheet is open, the effect below asks
   * for the breakdown once more.
   */
  revision: string
}

function TurnCostDetails({ deviceId, sessionId, clientId, isOpen, revision }: DetailsProps) {
  const { invoke } = useDeviceLinkOperations()
  const canAsk = Boolean(deviceId && sessionId)
  // Without a device or a session no request will be sent, so the rows start as null and not as
  // awaited.
  const [rows, setRows] = useState<ShownCostRows>(canAsk ? undefined : null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision is another breakdown
  useEffect(() => {
    // The sheet's content can stay mounted while it is closed; nothing is asked for then.
    if (!isOpen || !deviceId || !sessionId) return
    let isCurrent = true
    // Each run of the effect has its own flag, so an answer that comes after the cleanup changes
    // nothing.
    const show = (next: ShownCostRows) => isCurrent && setRows(next)
    invoke(deviceId, HOST.getSessionEstimatedValue.channel, [sessionId, { includeBreakdown: true, clientId }]).then(
      (reply) => {
        const breakdown = asRecord(reply)?.costBreakdown
        // A reply without a list ends like a failed request, as null. Until then, rows from the
        // revision before stay in view.
        show(Array.isArray(breakdown) ? normalizeUsageCostRows(breakdown) : null)
      },
      () => show(null),
    )
    // Does not stop the request, only makes its answer count for nothing, so that a slow older
    // reply cannot replace a newer one.
    return () => {
      isCurrent = false
    }
  }, [isOpen, invoke, deviceId, sessionId, clientId, revision])
  return <UsageCostDetails deviceId={deviceId} rows={rows} />
}
