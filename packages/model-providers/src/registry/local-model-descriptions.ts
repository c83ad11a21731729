/** Sentences that catalogues give in English alone, in the other languages. */
export const LOCAL_MODEL_DESCRIPTIONS: Record<string, string>[] = [
  {
    en: 'Small and quick. For short questions on any computer.',
    'zh-CN': '小巧快速，适合在任何电脑上回答简短问题。',
    'zh-TW': '小巧快速，適合在任何電腦上回答簡短問題。',
    ja: '小さくて速いモデルです。どのパソコンでも短い質問に答えます。',
    ko: '작고 빠릅니다. 어떤 컴퓨터에서나 짧은 질문에 알맞습니다.',
    es: 'Pequeño y rápido. Para preguntas breves en cualquier ordenador.',
    fr: 'Petit et rapide. Pour de courtes questions sur tout ordinateur.',
    de: 'Klein und schnell. Für kurze Fragen auf jedem Computer.',
    'pt-PT': 'Pequeno e rápido. Para perguntas curtas em qualquer computador.',
    'pt-BR': 'Pequeno e rápido. Para perguntas curtas em qualquer computador.',
  },
  {
    en: 'Writes and reviews code. Needs a computer with much memory.',
    'zh-CN': '可编写和审查代码，需要内存较大的电脑。',
    'zh-TW': '可編寫和審查程式碼，需要記憶體較大的電腦。',
    ja: 'コードを書き、確認します。メモリの多いパソコンが必要です。',
    ko: '코드를 작성하고 검토합니다. 메모리가 큰 컴퓨터가 필요합니다.',
    es: 'Escribe y revisa código. Necesita un ordenador con mucha memoria.',
    fr: 'Écrit et relit du code. Demande un ordinateur avec beaucoup de mémoire.',
    de: 'Schreibt und prüft Code. Braucht einen Computer mit viel Speicher.',
    'pt-PT': 'Escreve e revê código. Precisa de um computador com muita memória.',
    'pt-BR': 'Escreve e revisa código. Precisa de um computador com muita memória.',
  },
]
