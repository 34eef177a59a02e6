/** Reads the expression by itself: what a model sends must never run as code. */
export const calculator = String.raw`
const expression = String(args.expression ?? '');
const pattern = /\s*(?:((?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?)|([a-z_][\w.]*)|(\*\*|[-+*\/%(),]))\s*/iy;
const names = { parseInt, parseFloat, Number, NaN, Infinity };
let token; // { number }, { name } or { sign }; nothing at the end

function advance() {
  const start = pattern.lastIndex;
  if (start === expression.length) return (token = undefined);
  const match = pattern.exec(expression);
  if (!match) throw new Error('无法识别 "' + expression.slice(start).trim() + '"');
  const [, number, name, sign] = match;
  token = number ? { number: Number(number) } : name ? { name } : { sign };
}

function accept(...signs) {
  const sign = token?.sign;
  if (!signs.includes(sign)) return undefined;
  advance();
  return sign;
}

function expect(sign) {
  if (!accept(sign)) throw new Error('缺少 "' + sign + '"');
}

function sum() {
  let value = product();
  for (let sign; (sign = accept('+', '-')); ) {
    const next = product();
    value = sign === '+' ? value + next : value - next;
  }
  return value;
}

function product() {
  let value = signed();
  for (let sign; (sign = accept('*', '/', '%')); ) {
    const next = signed();
    value = sign === '*' ? value * next : sign === '/' ? value / next : value % next;
  }
  return value;
}

function signed() {
  const sign = accept('+', '-');
  if (sign) return sign === '-' ? -signed() : signed();
  const base = operand();
  return accept('**') ? base ** signed() : base;
}

function operand() {
  if (accept('(')) {
    const value = sum();
    expect(')');
    return value;
  }
  const { number, name } = token ?? {};
  if (number === undefined && !name) throw new Error(token ? '多余的 "' + token.sign + '"' : '表达式不完整');
  advance();
  return name ? named(name) : number;
}

function named(name) {
  const [scope, key] = name.startsWith('Math.') ? [Math, name.slice(5)] : [names, name];
  if (!Object.hasOwn(scope, key)) throw new Error('未知名称 ' + name);
  const value = scope[key];
  if (typeof value === 'number') return value;
  expect('(');
  const values = [];
  if (!accept(')')) {
    do values.push(sum());
    while (accept(','));
    expect(')');
  }
  return value(...values);
}

try {
  advance();
  const result = sum();
  if (token) throw new Error('多余的 "' + (token.sign ?? token.name ?? token.number) + '"');
  return { expression: args.expression, result };
} catch (error) {
  return { error: '计算失败: ' + error.message };
}
`;
