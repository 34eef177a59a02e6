// What a registration must keep to, and how refusals of the cloud read on the login page.

interface RegistrationForm {
  username: string;
  password: string;
  confirmPassword: string;
  nickname: string;
  phone: string;
}

const NAME_REGEX = /^[a-zA-Z0-9_\u4e00-\u9fa5]+$/;

/** What is wrong first, "" when nothing is. */
export function checkRegistration(form: RegistrationForm): string {
  const username = form.username.trim();
  const nickname = form.nickname.trim();
  if (username.length < 6 || username.length > 16) return '用户名长度需 6-16 个字符';
  if (!NAME_REGEX.test(username)) return '用户名只能包含中文 / 英文 / 数字 / 下划线';
  if (nickname && (nickname.length < 2 || nickname.length > 30)) return '昵称长度需 2-30 个字符';
  if (nickname && !NAME_REGEX.test(nickname)) return '昵称只能包含中文 / 英文 / 数字 / 下划线';
  if (form.phone.trim().length > 20) return '手机号最多 20 位';
  if (form.password.length < 6) return '密码至少 6 位';
  if (form.password !== form.confirmPassword) return '两次密码不一致';
  return '';
}

/** The first key that the refusal contains gives the text. */
const LOGIN_ERROR_MAP = [
  ['Invalid credentials', '用户名或密码错误'],
  ['Account disabled', '账号已被禁用，请联系管理员'],
  ['Old password incorrect', '原密码不正确'],
  ['AUTH_EXPIRED', '登录已过期，请重新登录'],
  ['The username has already been taken', '该用户名已被注册'],
  ['The nickname has already been taken', '该昵称已被使用'],
  ['The email has already been taken', '该邮箱已被使用'],
  ['Failed to fetch', '网络请求失败，请检查网络连接'],
] as const;

export function explainRefusal(error: unknown): string {
  const message = error instanceof Error ? error.message : '';
  return LOGIN_ERROR_MAP.find(([key]) => message.includes(key))?.[1] ?? (message || '操作失败');
}
