/** People who exist in every sandbox. They all sign in with the sandbox's one password, or with the code it "sends". */

/** How an account fails on purpose, so that each text the app has for it can be seen. */
export type Behaviour =
  | 'captcha' // a code is sent only after the captcha page
  | 'rate-limited' // every sign-in answers 429
  | 'out-of-order' // every sign-in answers 503
  | 'suspended' // signs in, then every call answers ACCOUNT_UNAVAILABLE
  | 'deletion-unavailable'
  | 'deletion-processing'
  | 'second-check' // organisation sign-in asks for a code on top

export interface SeedPerson {
  id: string
  name: string
  email?: string
  phone?: string
  /** Organisations beside the personal account. */
  organisations?: string[]
  behaviour?: Behaviour
  /** Of the personal account, unless another one is named. */
  computers?: {
    deviceId: string
    name: string
    accountId?: string
    running?: boolean
    isNew?: boolean
    isShowcase?: boolean
  }[]
  about: string
}

export interface Organisation {
  id: string
  slug: string
  name: string
  domain: string
  connections: { id: string; displayName: string }[]
}

export const ORGANISATIONS: Organisation[] = [
  {
    id: 'org-aurora',
    slug: 'aurora',
    name: 'Aurora Observatory',
    domain: 'aurora.example',
    connections: [{ id: 'aurora-staff', displayName: 'Aurora staff login' }],
  },
  { id: 'org-borealis', slug: 'borealis', name: 'Borealis Press', domain: 'borealis.example', connections: [] },
]

export const SEED_PEOPLE: SeedPerson[] = [
  {
    id: 'ada',
    name: 'Ada Lovelace',
    email: 'ada@example.com',
    phone: '+8613800138000',
    computers: [
      { deviceId: '5f0c1b7e-2d7a-4c53-9a41-0e6b7d1f2a10', name: "Ada's Workstation" },
      { deviceId: 'c1d2f7a4-90be-4e6b-b3a8-27f5e8d40c63', name: 'Attic Server', running: false },
      { deviceId: 'e7b0a5d3-4c1f-4f9e-8a26-6d0c9b3f1e84', name: 'Studio Mini' },
    ],
    about: 'one personal account with two computers, and a third that is off',
  },
  {
    id: 'iris',
    name: 'Iris Murdoch',
    email: 'iris@example.com',
    computers: [{ deviceId: 'a4e1c8b6-7d35-4f92-8b0e-1c6a9f3d5e27', name: 'Showcase', isShowcase: true }],
    about: 'a computer with one of everything that phones can show, in several languages',
  },
  {
    id: 'lin',
    name: 'Lin Qiao',
    email: 'lin@example.com',
    computers: [{ deviceId: '0e8b4d52-6a1f-4b7c-9d20-3c5f7e9a1b64', name: 'New Desktop', isNew: true }],
    about: 'a computer on which no task has been done yet',
  },
  {
    id: 'grace',
    name: 'Grace Hopper',
    email: 'grace@example.com',
    organisations: ['org-aurora'],
    computers: [{ deviceId: '8a64c2d9-71be-4f0d-8c35-93d5a0b6e421', name: "Grace's Laptop" }],
    about: 'a personal account and one at Aurora Observatory: asks which',
  },
  {
    id: 'vera',
    name: 'Vera Rubin',
    email: 'vera@aurora.example',
    organisations: ['org-aurora'],
    behaviour: 'second-check',
    computers: [
      {
        ...{ deviceId: '3b9d6c1e-58f4-4a27-b0c9-6e2d7f8a9c15', name: 'Dome Console' },
        ...{ accountId: 'vera-org-aurora', isNew: true },
      },
    ],
    about: 'signs in through the organisation "aurora", with a second check; its models are on her computer',
  },
  { id: 'captcha', name: 'Alan Turing', email: 'captcha@example.com', behaviour: 'captcha', about: 'captcha first' },
  { id: 'busy', name: 'Busy Line', email: 'busy@example.com', behaviour: 'rate-limited', about: 'too many requests' },
  { id: 'down', name: 'Down Time', email: 'down@example.com', behaviour: 'out-of-order', about: 'service unavailable' },
  {
    id: 'suspended',
    name: 'Sus Pended',
    email: 'suspended@example.com',
    behaviour: 'suspended',
    about: 'signs in, then is signed out as unavailable',
  },
  {
    id: 'keeper',
    name: 'Kee Per',
    email: 'keeper@example.com',
    behaviour: 'deletion-unavailable',
    about: 'account deletion is not available',
  },
  {
    id: 'leaving',
    name: 'Lea Ving',
    email: 'leaving@example.com',
    behaviour: 'deletion-processing',
    about: 'account deletion is being processed',
  },
]
