import { requireNativeView } from 'expo'
import type { ComponentType } from 'react'
import { findNativeModule } from '../device/native-module'
import type { WindowLayoutViewProps } from './window-layout-types'

/** Reports folds, hinges and cut-outs; null in builds without it. */
export const WindowLayoutView: ComponentType<WindowLayoutViewProps> | null = findNativeModule<{
  windowLayoutAvailable?: boolean
}>('ZephynWindowLayout')?.windowLayoutAvailable
  ? requireNativeView<WindowLayoutViewProps>('ZephynWindowLayout')
  : null
