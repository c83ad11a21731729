/*
 * Types a view that reports geometry through an event; its payload is untyped, so receivers must
 * narrow it.
 */
import type { ViewProps } from 'react-native'

export interface WindowLayoutViewProps extends ViewProps {
  onGeometryChange(event: { nativeEvent: Record<string, unknown> }): void
}
