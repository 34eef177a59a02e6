// The function skills that every store receives. Each implementation is the body of an asynchronous function and may
// use `args`, `fetch`, `AbortSignal`, `crypto`, `fs`, `shell` and the language itself.
import type { FunctionDef, SkillPreset } from '#common/records/skill';
import { calculator } from './calculatorSkill';

interface Parameter {
  type: 'string' | 'number';
  description: string;
  enum?: string[];
}

/**
 * Wraps the parameters in the JSON Schema of an object. Names in required must be keys of
 * properties; without the argument every parameter is optional.
 */
function defineFunction(
  name: string,
  description: string,
  properties: Record<string, Parameter>,
  required: string[] = [],
): FunctionDef {
  return { name, description, parameters: { type: 'object', properties, required } };
}

const text = (description: string): Parameter => ({ type: 'string', description });
const number = (description: string): Parameter => ({ type: 'number', description });
const choice = (description: string, ...values: string[]): Parameter => ({ ...text(description), enum: values });

/**
 * Takes the clock once, so that the local text and the ISO timestamp mean the same moment. An
 * unknown time zone makes toLocaleString throw, which ends the script as a failure.
 */
const currentTime = `
const timezone = args.timezone || Intl.DateTimeFormat().resolvedOptions().timeZone;
const now = new Date();
const time = now.toLocaleString('zh-CN', { timeZone: timezone, dateStyle: 'full', timeStyle: 'long' });
return { time, timezone, timestamp: now.toISOString() };
`;

/**
 * Builds a script around an expression, given as source text, that yields the page. The order of
 * the replacements matters: scripts and styles go first, with their content, because removing only
 * their tags would leave code in the text. Other tags become spaces so that words do not run
 * together: <p>a</p><p>b</p> ends as "a b". String.raw keeps the backslashes of the patterns for
 * the script. A max_length of 0 counts as not given and means 5000.
 */
const webpageScript = (body: string) => String.raw`
const response = await fetch(args.url, {
  headers: { 'User-Agent': 'Mozilla/5.0 Trellisk/1.0' },
  signal: AbortSignal.timeout(10000),
});
if (!response.ok) return { error: 'HTTP ' + response.status };

const text = (await ${body})
  .replace(/<(script|style)\b[^>]*>[\s\S]*?<\/\1\s*>/gi, '')
  .replace(/<[^>]*>/g, ' ')
  .replace(/\s+/g, ' ')
  .trim();
const limit = args.max_length || 5000;
return { url: args.url, content: text.slice(0, limit), truncated: text.length > limit };
`;

/**
 * Decodes the page by its declared charset: first the response header, then a meta tag within the
 * first 4096 bytes. Latin1 suits that search because it gives a character for any byte, and the
 * tag itself is plain ASCII. With neither, charset is undefined and TextDecoder takes UTF-8.
 * readPage stands after the return of the script it is appended to, which works because function
 * declarations are hoisted.
 */
const fetchWebpage = String.raw`${webpageScript('readPage()')}
async function readPage() {
  const bytes = await response.arrayBuffer();
  const beginning = new TextDecoder('latin1').decode(bytes.slice(0, 4096));
  const [, charset] =
    /charset\s*=\s*["']?([\w-]+)/i.exec(response.headers.get('content-type')) ||
    /<meta\b[^>]*charset\s*=\s*["']?([\w-]+)/i.exec(beginning) ||
    [];
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes); // the name is unknown
  }
}
`;

/** What earlier versions have stored. Where the user has not changed it, the present one takes its place. */
export const formerImplementations: Record<string, string> = {
  builtin_fetch_webpage: webpageScript('response.text()').trim(),
};

/**
 * Parses before it looks at the action, so broken JSON gives the parser's message whatever was
 * asked. Extract walks the path key by key, and list positions are keys too: items.0.name on
 * {"items":[{"name":"a"}]} gives "a". A missing step gives undefined for the rest of the way and
 * no error. Only own properties count, so inherited names such as constructor are not found.
 */
const jsonTool = `
let data;
try {
  data = JSON.parse(args.data);
} catch (error) {
  return { error: error.message };
}

if (args.action === 'parse') return { result: data };
if (args.action === 'format') return { result: JSON.stringify(data, null, 2) };
if (args.action === 'extract' && args.path) {
  const step = (value, key) => (value != null && Object.hasOwn(value, key) ? value[key] : undefined);
  return { path: args.path, result: args.path.split('.').reduce(step, data) };
}
return { error: '未知操作' };
`;

/**
 * A missing text throws and fails the run, whereas an unknown action returns an error as its
 * result. Words are runs without white space, so "你好 世界" counts 5 characters, 2 words, 1 line and
 * 4 CJK characters; an empty text still has 1 line. The replacement is passed as a function
 * because replaceAll would otherwise interpret patterns such as $& in it. String.raw lets \S and
 * \n reach the script as written.
 */
const textTool = String.raw`
const { text, find = '', replace_with: replacement = '', delimiter = ',' } = args;
if (typeof text !== 'string') throw new Error('缺少 text 参数');

const count = (pattern) => (text.match(pattern) || []).length;
switch (args.action) {
  case 'count':
    return {
      chars: text.length,
      words: count(/\S+/g),
      lines: count(/\n/g) + 1,
      cjk_chars: count(/[\u4e00-\u9fff]/g),
    };
  case 'uppercase':
    return { result: text.toUpperCase() };
  case 'lowercase':
    return { result: text.toLowerCase() };
  case 'replace':
    return { result: text.replaceAll(find, () => replacement) };
  case 'split':
    return { result: text.split(delimiter) };
  default:
    return { error: '未知操作' };
}
`;

/**
 * Whole numbers include both ends after rounding inwards: from 1.2 to 3.8 the lowest is 2, and
 * adding 0 or 1 gives 2 or 3. For passwords there are 70 characters, so fair is 256 - 46 = 210.
 * Bytes from 210 up are drawn again, and each character then belongs to exactly three byte values.
 * The loop therefore may draw more bytes than the password has characters.
 */
const randomGenerator = `
const { type, min = 0, max = type === 'integer' ? 100 : 1 } = args;
if (min > max) return { error: 'min 不能大于 max' };

if (type === 'integer') {
  const lowest = Math.ceil(min);
  return { result: lowest + Math.floor(Math.random() * (Math.floor(max) - lowest + 1)) };
}
if (type === 'float') return { result: min + Math.random() * (max - min) };
if (type === 'uuid') return { result: crypto.randomUUID() };
if (type === 'password') {
  const characters = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789!@#$%^&*';
  const fair = 256 - (256 % characters.length); // larger bytes would favour the first characters
  let password = '';
  while (password.length < (args.length || 16)) {
    const [byte] = crypto.getRandomValues(new Uint8Array(1));
    if (byte < fair) password += characters[byte % characters.length];
  }
  return { result: password };
}
return { error: '未知类型' };
`;

/**
 * The parameter names are a contract with the scripts, which read them from args: renaming
 * replace_with here alone would leave the replacement empty. The id is the key by which
 * formerImplementations refers to a preset, so the two must change together. Implementations are
 * trimmed here as they are there, which keeps the line breaks around the templates out of the
 * stored text.
 */
export const skillPresets: SkillPreset[] = [
  {
    id: 'builtin_current_time',
    name: '当前时间',
    description: '获取当前日期和时间',
    function_def: defineFunction('get_current_time', '获取当前的日期和时间，支持指定时区', {
      timezone: text('时区，例如 Asia/Shanghai、America/New_York，默认为系统时区'),
    }),
    implementation: currentTime.trim(),
  },
  {
    id: 'builtin_calculator',
    name: '数学计算器',
    description: '执行数学表达式计算',
    function_def: defineFunction(
      'calculator',
      '计算数学表达式，支持加减乘除、幂运算、三角函数等',
      { expression: text('数学表达式，例如 2 + 3 * 4、Math.sqrt(16)、Math.PI * 2') },
      ['expression'],
    ),
    implementation: calculator.trim(),
  },
  {
    id: 'builtin_fetch_webpage',
    name: '网页获取',
    description: '获取网页内容（纯文本）',
    function_def: defineFunction(
      'fetch_webpage',
      '获取指定URL的网页内容，返回纯文本',
      { url: text('要获取的网页URL'), max_length: number('返回内容的最大字符数，默认5000') },
      ['url'],
    ),
    implementation: fetchWebpage.trim(),
  },
  {
    id: 'builtin_json_tool',
    name: 'JSON 处理',
    description: '解析、格式化或查询JSON数据',
    function_def: defineFunction(
      'json_tool',
      '处理JSON数据：解析、格式化、提取字段',
      {
        action: choice(
          '操作类型：parse=解析JSON字符串, format=格式化, extract=提取指定路径',
          'parse',
          'format',
          'extract',
        ),
        data: text('JSON字符串'),
        path: text('以点分隔的路径，例如 data.items.0.name，仅 extract 时使用'),
      },
      ['action', 'data'],
    ),
    implementation: jsonTool.trim(),
  },
  {
    id: 'builtin_text_tool',
    name: '文本处理',
    description: '文本统计、转换和处理',
    function_def: defineFunction(
      'text_tool',
      '文本处理工具：字数统计、大小写转换、查找替换',
      {
        action: choice('操作类型', 'count', 'uppercase', 'lowercase', 'replace', 'split'),
        text: text('输入文本'),
        find: text('查找内容（replace 时使用）'),
        replace_with: text('替换内容（replace 时使用）'),
        delimiter: text('分隔符（split 时使用）'),
      },
      ['action', 'text'],
    ),
    implementation: textTool.trim(),
  },
  {
    id: 'builtin_random_generator',
    name: '随机生成器',
    description: '生成随机数、UUID、密码等',
    function_def: defineFunction(
      'random_generator',
      '生成随机数据：整数、浮点数、UUID、密码',
      {
        type: choice('生成类型', 'integer', 'float', 'uuid', 'password'),
        min: number('最小值（integer/float）'),
        max: number('最大值（integer/float）'),
        length: number('密码长度，默认16'),
      },
      ['type'],
    ),
    implementation: randomGenerator.trim(),
  },
];
