import type { SKRSContext2D } from '@napi-rs/canvas'

export interface Point {
  x: number
  y: number
}
export interface Keys {
  shift: boolean
  /** Control or the command key: what is pressed with it is an order, not a letter. */
  command: boolean
}

/** What runs in a window. Places count from the top left corner of its content. */
export interface App {
  name: string
  title: string
  draw(context: SKRSContext2D, width: number, height: number, isFocused: boolean): void
  press?(at: Point): void
  drag?(at: Point): void
  scroll?(dy: number): void
  key?(code: string, keys: Keys): void
  type?(text: string): void
}

export const SANS = '"DejaVu Sans", "Noto Sans CJK SC", "Noto Color Emoji", sans-serif'
