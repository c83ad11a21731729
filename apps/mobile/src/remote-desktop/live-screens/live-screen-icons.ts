import {
  Camera,
  Copy,
  House,
  Keyboard,
  Lock,
  type LucideIcon,
  Menu,
  Mic,
  Play,
  Power,
  RotateCcw,
  RotateCw,
  Smartphone,
  Undo2,
  Vibrate,
  Volume1,
  Volume2,
} from 'lucide-react-native'
import { PostureClosedIcon, PostureFlatIcon, PostureOpenIcon } from '../keyboard/glyphs'

/** By the ids of the buttons; "keyboard" and "follow" are the app's own. */
export const LIVE_SCREEN_ICONS: Record<string, LucideIcon> = {
  keyboard: Keyboard,
  follow: Smartphone,
  ...{ home: House, back: Undo2, recents: Copy, lock: Lock, power: Power },
  ...{ 'volume-up': Volume2, 'volume-down': Volume1, 'rotate-left': RotateCcw, 'rotate-right': RotateCw },
  ...{ menu: Menu, 'play-pause': Play, siri: Mic, shake: Vibrate, screenshot: Camera },
  ...{ 'posture-closed': PostureClosedIcon, 'posture-open': PostureOpenIcon, 'posture-flat': PostureFlatIcon },
}
