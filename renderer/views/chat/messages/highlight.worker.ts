// Colours code in a thread of its own: a long block takes longer than a frame, and a hostile one may take for ever.
import highlighter from 'highlight.js/lib/core';
import bash from 'highlight.js/lib/languages/bash';
import c from 'highlight.js/lib/languages/c';
import cpp from 'highlight.js/lib/languages/cpp';
import csharp from 'highlight.js/lib/languages/csharp';
import css from 'highlight.js/lib/languages/css';
import go from 'highlight.js/lib/languages/go';
import java from 'highlight.js/lib/languages/java';
import javascript from 'highlight.js/lib/languages/javascript';
import json from 'highlight.js/lib/languages/json';
import kotlin from 'highlight.js/lib/languages/kotlin';
import markdown from 'highlight.js/lib/languages/markdown';
import php from 'highlight.js/lib/languages/php';
import powershell from 'highlight.js/lib/languages/powershell';
import python from 'highlight.js/lib/languages/python';
import ruby from 'highlight.js/lib/languages/ruby';
import rust from 'highlight.js/lib/languages/rust';
import scss from 'highlight.js/lib/languages/scss';
import shell from 'highlight.js/lib/languages/shell';
import sql from 'highlight.js/lib/languages/sql';
import swift from 'highlight.js/lib/languages/swift';
import typescript from 'highlight.js/lib/languages/typescript';
import xml from 'highlight.js/lib/languages/xml';
import yaml from 'highlight.js/lib/languages/yaml';
import { splitLines } from './codeLines';

const languages = {
  bash,
  c,
  cpp,
  csharp,
  css,
  go,
  java,
  javascript,
  json,
  kotlin,
  markdown,
  php,
  powershell,
  python,
  ruby,
  rust,
  scss,
  shell,
  sql,
  swift,
  typescript,
  xml,
  yaml,
};
// The core build of highlight.js knows no language of its own, and `highlight` throws for a name
// that is not registered. The keys above are therefore the names that a request may carry, and
// this loop has to run before the first message is read.
for (const [name, language] of Object.entries(languages)) highlighter.registerLanguage(name, language);

self.onmessage = ({ data }: MessageEvent<{ language: string; code: string }>) => {
  // With `ignoreIllegals` the text is coloured to its end even where it breaks the grammar, as
  // half-written code does. `value` is HTML, with the text escaped and wrapped in spans.
  const { value } = highlighter.highlight(data.code, { language: data.language, ignoreIllegals: true });
  // A span may run over many lines, hence `true`: each piece then closes and reopens it. The
  // answer carries no identifier, so only order tells several answers apart.
  self.postMessage(splitLines(value, true));
};
