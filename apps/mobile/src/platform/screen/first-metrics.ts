import { initialWindowMetrics, type Metrics } from 'react-native-safe-area-context'

/** What is known of the window before anything has been measured in it. */
export const firstMetrics = (): Metrics | null => initialWindowMetrics
