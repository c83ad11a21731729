import { lendSystemRandomness } from '@/platform/device/system-randomness'
import { drawFineHairlines } from '@/platform/screen/hairlines'
import { installScriptErrorGuard } from './script-error-guard'

// Libraries ask whether a value is one of these; where the engine has none, no value is.
globalThis.SharedArrayBuffer ??= ArrayBuffer as unknown as SharedArrayBufferConstructor
installScriptErrorGuard()
lendSystemRandomness()
drawFineHairlines()
