import { asRecord, readInteger, readText } from '@/lib/read-record'
import { type PrReference, PUBLIC_CODE_HOST } from './pr-status'

/** Whether a code host's name is nothing but a name: what the address parser would read as something else is refused. */
export function isPrHost(value: unknown): value is string {
  if (typeof value !== 'string' || !/^[a-z0-9]([a-z0-9.-]*[a-z0-9])?$/i.test(value)) return false
  try {
    return new URL(`https://${value}`).hostname === value.toLowerCase()
  } catch {
    return false
  }
}

/** Where a pull request can be read; empty when its host cannot be trusted to be one. */
export function sessionPrUrl({ provider, host, owner, repo, prNumber }: PrReference): string {
  const encoded = (path: string) => path.split('/').map(encodeURIComponent).join('/')
  if (provider !== 'gitlab')
    return `https://${PUBLIC_CODE_HOST}/${encodeURIComponent(owner)}/${encodeURIComponent(repo)}/pull/${prNumber}`
  return isPrHost(host)
    ? `https://${host.toLowerCase()}/${encoded(`${owner}/${repo}`)}/-/merge_requests/${prNumber}`
    : ''
}

export interface PublicPr {
  owner: string
  repo: string
  prNumber: number
  url: string
}
const NAME = '[\\w.-]+'
const PR_PATH = new RegExp(`^/(${NAME}/${NAME})/pull/([1-9]\\d*)(?:/(?:files|commits|checks))?/?$`)
const MAX_URL = 2_048

/** A pull request named by its address, or by its repository and number. The error's message is the code. */
export function parseGithubPr(value: unknown): PublicPr {
  const { provider = 'github', host = PUBLIC_CODE_HOST, url, repo, number } = asRecord(value) ?? refuse('INVALID_PR')
  if (provider !== 'github' || host !== PUBLIC_CODE_HOST) refuse('UNSUPPORTED_PROVIDER')
  const isAddress = typeof url === 'string' && repo === undefined && number === undefined
  const [path, prNumber] = isAddress ? readAddress(url) : [url === undefined ? readText(repo) : null, number]
  const [, owner, name] = new RegExp(`^(${NAME})/(${NAME})$`).exec(path?.toLowerCase() ?? '') ?? []
  const known = readInteger(prNumber, 1)
  if (!owner || !name || known === null) return refuse('INVALID_PR')
  return { owner, repo: name, prNumber: known, url: sessionPrUrl({ owner, repo: name, prNumber: known }) }
}

function readAddress(text: string): [path: string | null, number: number | null] {
  if (text.length > MAX_URL || !URL.canParse(text)) return [null, null]
  const { protocol, hostname, port, username, password, pathname } = new URL(text)
  const isPublic = protocol === 'https:' && hostname === PUBLIC_CODE_HOST && !port && !username && !password
  const [, path = null, number] = (isPublic && PR_PATH.exec(pathname)) || []
  return [path, Number(number)]
}

const refuse = (code: string): never => {
  throw new Error(code)
}
