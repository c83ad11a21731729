import { element } from './element.js'

const page = document.getElementById('page')
const { zephyn } = window

async function showList() {
  const mails = await zephyn.request('/mails', { method: 'GET' })
  page.replaceChildren(
    ...mails.map(({ number, from, subject, isRead }) => {
      const row = element('button', element('strong', from.split('<')[0]), element('br'), element('small', subject))
      row.className = isRead ? '' : 'new'
      row.onclick = () => showMail(number)
      return row
    }),
  )
  zephyn.navigation({ canGoBack: false, title: 'Mail' })
}

async function showMail(number) {
  const mail = await zephyn.request(`/mails/${number}`, { method: 'GET' })
  const reply = element('textarea')
  reply.ariaLabel = 'Answer'
  reply.value = (await zephyn.draft.get('reply')) ?? ''
  reply.oninput = () => zephyn.draft.set('reply', reply.value)
  page.replaceChildren(element('article', element('h1', mail.subject), element('p', mail.bodyText), reply))
  zephyn.navigation({ canGoBack: true, title: mail.subject })
}

zephyn.onBack(showList)
zephyn.onEvent(() => undefined)
await showList()
zephyn.ready()
zephyn.seen(Date.now())
