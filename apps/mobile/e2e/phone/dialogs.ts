interface DialogOptions {
  title?: string
  message?: string
  buttonPositive?: string
  buttonNegative?: string
  buttonNeutral?: string
  cancelable?: boolean
}
type Act = (action: string, button?: number) => void

const BUTTONS = { buttonPositive: -1, buttonNegative: -2, buttonNeutral: -3 } as const
const NAMES = Object.keys(BUTTONS) as (keyof typeof BUTTONS)[]

/** The system's own questions, which stand over everything until they are answered. */
export class Dialogs {
  /** What the one in front says. */
  text: string | null = null
  private options: DialogOptions = {}
  private act: Act | null = null

  readonly module = {
    getConstants: () => ({ buttonClicked: 'buttonClicked', dismissed: 'dismissed', ...BUTTONS }),
    showAlert: (options: DialogOptions, _fail: () => void, act: Act): void => {
      this.options = options
      this.act = act
      this.text = [options.title, options.message].filter(Boolean).join('\n')
    },
  }

  /** False when it has no such button. */
  press(label: string): boolean {
    const name = NAMES.find((button) => this.options[button] === label)
    if (!this.act || !name) return false
    this.close('buttonClicked', BUTTONS[name])
    return true
  }

  /** By the system's way back, which leads past a question only where the app allows it. */
  goBack(): void {
    if (this.options.cancelable) this.close('dismissed')
  }

  private close(action: string, button?: number): void {
    const { act } = this
    this.act = null
    this.text = null
    act?.(action, button)
  }
}
