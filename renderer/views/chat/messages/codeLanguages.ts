// The languages that code blocks are coloured in, with the names that replies use for them.
const LANGUAGES: Record<string, string> = {
  bash: 'sh zsh console',
  c: '',
  cpp: 'c++ cc hpp h',
  csharp: 'cs c#',
  css: '',
  go: 'golang',
  java: '',
  javascript: 'js mjs cjs jsx',
  json: '',
  kotlin: 'kt kts',
  markdown: 'md',
  php: '',
  plaintext: 'text txt',
  powershell: 'ps ps1 pwsh',
  python: 'py',
  ruby: 'rb',
  rust: 'rs',
  scss: '',
  shell: '',
  sql: '',
  swift: '',
  typescript: 'ts tsx',
  xml: 'html xhtml svg',
  yaml: 'yml',
};

const byName = new Map(
  Object.entries(LANGUAGES).flatMap(([language, aliases]) =>
    `${language} ${aliases}`
      .trim()
      .split(' ')
      .map((name) => [name, language]),
  ),
);

/** The language that a name stands for; none for a name that nobody here knows. */
export function languageOf(name: string): string | undefined {
  return byName.get(name.toLowerCase());
}
