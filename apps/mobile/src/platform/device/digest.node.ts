export { platformSha256 } from './digest.web'
