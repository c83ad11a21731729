import { Listeners } from '@/lib/listeners'
import { CLASSICAL_LOCALE_BASE, DEFAULT_LOCALE, isClassicalLocale, type Locale } from './locales'

/** A section's texts: groups whose leaves are texts. */
export interface Texts {
  [key: string]: string | null | Texts
}
export type Catalogues = Record<Locale, Texts>

export interface TranslateOptions {
  defaultValue?: string
  /** Selects the plural form and fills `{{count}}`. */
  count?: number
  /** Replaces the current language for this call alone. */
  lng?: string
  [placeholder: string]: unknown
}

export type Translate = (key: string, options?: TranslateOptions) => string

const SYNTAX = /\{\{\s*([\w.-]+)\s*\}\}|\$t\(([\w.-]+)\)/g
const REMOTE_TEXTS = /^(session\.remoteError|deviceLink\.remoteError|apiErrors)\./
const REPLY_FAILED = 'session.tail.replyFailed'
const MAX_NESTING = 4

/** The form in which a language counts. Android's engine has no `Intl.PluralRules` to ask. */
export function pluralForm(locale: string, count: number): 'one' | 'other' {
  const size = Math.abs(count)
  // Here none and a half are one, too.
  if (locale === 'fr' || locale === 'pt-BR') return size < 2 ? 'one' : 'other'
  return size === 1 && ['en', 'de', 'es', 'pt-PT'].includes(locale) ? 'one' : 'other'
}

function fallbackChain(locale: string): string[] {
  const chain: string[] = isClassicalLocale(locale) ? [locale, CLASSICAL_LOCALE_BASE[locale]] : [locale]
  return chain.includes(DEFAULT_LOCALE) ? chain : [...chain, DEFAULT_LOCALE]
}

/**
 * Looks texts up and fills them. Placeholders and references are read in catalogue texts only: a value from outside is
 * put in as it is, whatever it contains.
 */
export class Translator {
  language: Locale
  private readonly catalogues: Catalogues
  private readonly defaults: Record<string, unknown>
  private readonly changed = new Listeners()

  constructor(catalogues: Catalogues, language: Locale, defaults: Record<string, unknown>) {
    this.catalogues = catalogues
    this.language = language
    this.defaults = defaults
  }

  t: Translate = (key, options = {}) => {
    const found = this.find(key, options)
    if (found !== null) return this.fill(found, options, 0)
    if (REMOTE_TEXTS.test(key)) {
      // A code that no catalogue knows yet must not reach the screen as a dotted key.
      const general = this.stored(this.language, REPLY_FAILED) ?? this.stored(DEFAULT_LOCALE, REPLY_FAILED)
      if (general !== null) return general
    }
    return options.defaultValue === undefined ? key : this.fill(options.defaultValue, options, 0)
  }

  exists(key: string): boolean {
    return this.find(key, {}) !== null
  }

  /** The entry of exactly that catalogue, unfilled. */
  stored(locale: string, key: string): string | null {
    let node: string | null | Texts | undefined = this.catalogues[locale as Locale]
    for (const part of key.split('.')) {
      if (typeof node !== 'object' || node === null || !Object.hasOwn(node, part)) return null
      node = node[part]
    }
    return typeof node === 'string' ? node : null
  }

  changeLanguage(language: Locale): void {
    if (language === this.language) return
    this.language = language
    this.changed.emit()
  }

  onLanguageChanged(listener: () => void): () => void {
    return this.changed.add(listener)
  }

  private find(key: string, { lng, count }: TranslateOptions): string | null {
    for (const locale of fallbackChain(lng ?? this.language)) {
      // A text of another language is no substitute for a form that this one lacks.
      const plural =
        typeof count === 'number'
          ? (this.stored(locale, `${key}_${pluralForm(locale, count)}`) ?? this.stored(locale, `${key}_other`))
          : null
      const text = plural ?? this.stored(locale, key)
      if (text !== null) return text
    }
    return null
  }

  private fill(text: string, options: TranslateOptions, depth: number): string {
    return text.replace(SYNTAX, (_match, name?: string, reference?: string) => {
      if (reference !== undefined) {
        const nested = depth < MAX_NESTING ? this.find(reference, { lng: options.lng }) : null
        return nested === null ? reference : this.fill(nested, options, depth + 1)
      }
      const value = name !== undefined && Object.hasOwn(options, name) ? options[name] : this.defaults[name as string]
      return value === undefined || value === null ? '' : String(value)
    })
  }
}
