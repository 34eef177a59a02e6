// Sign-in, registration and login tokens.
import type { CloudUser, LoginAnswer, RegisterAnswer, RegisterBonus } from '#common/cloud/account';
import { type Account, newAccount } from '../accounts';
import type { Call, Routes } from '../http/call';
import { readControl } from '../http/controlFields';
import { errorText, Refusal } from '../http/errors';
import { badField, type Check, isNumber, isText, oneOf, optional } from '../http/fields';
import { newId } from '../ids';
import { book } from '../wallet';

/**
 * Counted from the moment a token was given out, not from the moment it expired.
 */
const REFRESHABLE_MS = 30 * 24 * 3600 * 1000;
const BONUS = { token: 50, credit: 20 };

export interface SignInState {
  /** Tokens given out before this moment count as expired, or as unknown. */
  expiredBefore: number;
  /**
   * Checked in readToken, so it stops the refresh as well. The moment above is checked only in
   * accountOf, so a token that merely expired can still be exchanged.
   */
  unknownBefore: number;
  /**
   * A number is the HTTP status that every refresh fails with.
   */
  refresh: 'ok' | 'refuse' | number;
  /** Devices that had their registration bonus. */
  rewardedDevices: Set<string>;
}

/**
 * Both moments start at 0, which no token is older than, so neither limit applies until
 * controlTokens moves it.
 */
export function seedSignIn(): SignInState {
  return { expiredBefore: 0, unknownBefore: 0, refresh: 'ok', rewardedDevices: new Set() };
}

/**
 * A token says whose it is and when it was given out, and nothing about it is stored: a developer stays signed in when
 * the stand-in restarts. It guards demo data whose password is public.
 */
function issueToken(account: Account): string {
  // Account 7 at moment 1700000000000 gives the text "7.1700000000000", encoded for use in a
  // header. The second part is compared with Date.now() later, so newId has to return numbers on
  // that clock.
  return Buffer.from(`${account.id}.${newId()}`).toString('base64url');
}

/** Whose token a request carries, expired or not. */
function readToken(call: Call): { account: Account; issuedAt: number } {
  // The scheme must be written exactly as "Bearer" with one space after it; anything else counts
  // as no token.
  const token = /^Bearer (\S+)$/.exec(call.header('authorization') ?? '')?.[1];
  if (!token) throw new Refusal(401, 'Token not provided');
  // Decoding doesn't fail on odd characters but yields some other text, so it is this pattern that
  // tells a token from nonsense.
  const match = /^(\d+)\.(\d+)$/.exec(Buffer.from(token, 'base64url').toString());
  const issuedAt = Number(match?.[2]);
  // Without a match the moment is NaN, and no comparison with that is true; the test for the match
  // has to stand beside it.
  if (!match || issuedAt < call.state.signIn.unknownBefore) throw new Refusal(401, 'Token invalid');
  const account = call.state.accounts.find(({ id }) => id === Number(match[1]));
  if (!account) throw new Refusal(401, 'User not found');
  return { account, issuedAt };
}

/** The signed-in account of a request; every path that needs a token asks for it first. */
export function accountOf(call: Call): Account {
  const { account, issuedAt } = readToken(call);
  const { signIn, timing } = call.state;
  // A disabled account is told so by the refresh that an expired token leads to.
  if (account.disabled || issuedAt < signIn.expiredBefore || issuedAt + timing.token_s * 1000 <= Date.now()) {
    throw new Refusal(401, 'Token expired');
  }
  return account;
}

/** A handler that asks for a signed-in account, whichever it is. */
export function forSignedIn(answer: (call: Call) => object) {
  return (call: Call) => {
    // Called for its refusal only; it throws before the answer is made.
    accountOf(call);
    return answer(call);
  };
}

/**
 * Picks the four fields that answers may show, which keeps the password and the balances of the
 * account out of them.
 */
function userOf({ id, username, nickname, email }: Account): CloudUser {
  return { id, username, nickname, email };
}

function login(call: Call): LoginAnswer {
  const { username, password } = call.fields({ username: isText, password: isText });
  const account = call.state.accounts.find((one) => one.username === username && one.password === password);
  // An unknown name and a wrong password get the same answer. That an account is disabled is told
  // only after the right password.
  if (!account) throw new Refusal(401, 'Invalid credentials');
  if (account.disabled) throw new Refusal(403, 'Account disabled');
  return { token: issueToken(account), user: userOf(account) };
}

/**
 * Anchored at both ends, so a single space or hyphen anywhere refuses the whole name.
 */
const NAME = /^[A-Za-z0-9_\u4e00-\u9fa5]+$/;

/**
 * Both limits are included: a user name of 6 or of 16 characters passes. The length is checked
 * first, so a name that breaks both rules gets the message about length.
 */
function checkName(field: string, label: string, value: string, [min, max]: [number, number]): void {
  if (value.length < min || value.length > max) throw badField(field, `${label}长度须为 ${min} 到 ${max} 个字符`);
  if (!NAME.test(value)) throw badField(field, `${label}只能包含字母、数字、下划线和汉字`);
}

function checkPassword(field: string, password: string): void {
  if (password.length < 6) throw badField(field, '密码至少需要 6 个字符');
}

function grantBonus(call: Call, account: Account): RegisterBonus {
  // Requests without the header share one key, so only the first of them gets the bonus.
  const device = call.header('x-device-id') ?? '';
  const { rewardedDevices } = call.state.signIn;
  if (rewardedDevices.has(device)) return { granted: false, reason: 'device_already_granted' };
  rewardedDevices.add(device);
  for (const type of ['token', 'credit'] as const) {
    book(account, { type, amount: BONUS[type], changeType: 'register_bonus', remark: '注册奖励' });
  }
  return { granted: true, ...BONUS };
}

/**
 * Every check comes before the account is made, so a refused registration leaves nothing behind.
 * The bonus doesn't decide about success: a device that had one still gets its account, with
 * granted set to false.
 */
function register(call: Call): RegisterAnswer {
  const { accounts, data } = call.state;
  if (!data.site_config.register.enabled) throw new Refusal(403, '当前暂未开放注册，请联系管理员');
  const fields = call.fields({
    username: isText,
    password: isText,
    nickname: optional(isText),
    phone: optional(isText),
  });
  const { username, password, phone } = fields;
  // An empty nickname falls back to the user name just like a missing one, and is then checked as
  // a nickname too, also for being taken.
  const nickname = fields.nickname || username;
  checkName('username', '用户名', username, [6, 16]);
  checkName('nickname', '昵称', nickname, [2, 30]);
  checkPassword('password', password);
  if (phone && phone.length > 20) throw badField('phone', '手机号不能超过 20 个字符');
  if (accounts.some((one) => one.username === username)) {
    throw badField('username', 'The username has already been taken');
  }
  if (accounts.some((one) => one.nickname === nickname)) {
    throw badField('nickname', 'The nickname has already been taken');
  }
  const account = newAccount({ id: newId(), username, password, nickname });
  accounts.push(account);
  return { token: issueToken(account), user: userOf(account), bonus: grantBonus(call, account) };
}

/**
 * Tokens don't depend on the password, so those given out before the change go on working.
 */
function changePassword(call: Call): object {
  const account = accountOf(call);
  const fields = call.fields({ old_password: isText, new_password: isText });
  if (fields.old_password !== account.password) throw badField('old_password', '原密码不正确');
  checkPassword('new_password', fields.new_password);
  account.password = fields.new_password;
  return { ok: true };
}

/** A token that was exchanged before is exchanged again: pages and back end refresh independently with the same one. */
function refresh(call: Call): object {
  // The way set by controlTokens comes first, so a forced failure hits every request, even one
  // without a token.
  const { refresh: way } = call.state.signIn;
  if (way === 'refuse') throw new Refusal(401, 'Token invalid');
  if (way !== 'ok') throw new Refusal(way, errorText(way, call.path));
  // Reads the token without accountOf, which would refuse the expired tokens that this route is
  // there to exchange.
  const { account, issuedAt } = readToken(call);
  if (issuedAt + REFRESHABLE_MS <= Date.now()) throw new Refusal(401, 'Token expired');
  // Here a disabled account learns the real reason; accountOf only told it that the token had
  // expired.
  if (account.disabled) throw new Refusal(403, 'Account disabled');
  return { token: issueToken(account) };
}

/**
 * False is refused, not taken as a wish to undo: the two switches can only be thrown.
 */
const isTrue: Check<true> = (value) => value === true;
/**
 * Whole range of HTTP errors, both ends included; a status such as 200 is refused.
 */
const isErrorStatus: Check<number> = (value): value is number => isNumber(value) && value >= 400 && value <= 599;
const isRefreshWay: Check<'ok' | 'refuse' | number> = (value): value is 'ok' | 'refuse' | number =>
  oneOf('ok', 'refuse')(value) || isErrorStatus(value);

function controlTokens(call: Call): object {
  const { signIn } = call.state;
  const control = readControl(call.body(), {
    expire: optional(isTrue),
    invalid: optional(isTrue),
    refresh: optional(isRefreshWay),
  });
  // Takes the present moment as the limit: tokens given out earlier fall below it, while those
  // from a later login or refresh pass.
  if (control.expire) signIn.expiredBefore = newId();
  // Also bars the refresh, so that only a new login helps.
  if (control.invalid) signIn.unknownBefore = newId();
  // Stays in force for all refreshes until it is set again; "ok" brings back the normal way.
  if (control.refresh !== undefined) signIn.refresh = control.refresh;
  return { ok: true };
}

export const signInRoutes: Routes = {
  'POST /api/auth/login': login,
  'POST /api/auth/register': register,
  'GET /api/auth/me': (call) => userOf(accountOf(call)),
  'POST /api/auth/password': changePassword,
  'POST /api/auth/refresh': refresh,
  'POST /_control/tokens': controlTokens,
};
