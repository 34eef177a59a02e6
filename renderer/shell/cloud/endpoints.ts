// What the pages ask of the cloud, by area. Every call fails with a message that can be shown.
import type {
  BalanceType,
  BillingRule,
  CloudBalance,
  CloudModel,
  CloudPermissions,
  CloudQuotas,
  CloudUser,
  LoginAnswer,
  RegisterAnswer,
  UserPlan,
} from '#common/cloud/account';
import type { OemChannelOrder, OemChannelSummary, OemCommission, OemProject } from '#common/cloud/channel';
import type { CloudAnnouncement, MenuOverrides, SiteConfig } from '#common/cloud/site';
import type { BalanceLogEntry, PaymentOrder, RechargeConfig, RedeemReward, StorePlan } from '#common/cloud/store';
import type { InspirationCategory } from '#common/cloud/templates';
import type { CloudVideoTask, UploadedVideoAsset, VideoAssetType, VideoCatalog } from '#common/cloud/video';
import { request } from './request';

/** A parameter without a value is left out. */
type Query = Record<string, string | number | undefined>;

/**
 * Drops only undefined values: `{ page: 0, type: undefined }` becomes "?page=0", and an empty text
 * is still sent. `URLSearchParams` does the escaping, so callers pass plain values.
 */
const get = <Answer>(path: string, query: Query = {}) => {
  const given = Object.entries(query).flatMap(([name, value]) => (value === undefined ? [] : [[name, String(value)]]));
  // Without any parameter left, the path goes out bare, with no trailing question mark.
  return request<Answer>('GET', given.length ? `${path}?${new URLSearchParams(given)}` : path);
};
/**
 * Hands the body on untouched, be it a form or an object. Where the caller names no answer type,
 * the result is unknown and has to be narrowed before use.
 */
const post = <Answer>(path: string, body?: FormData | object) => request<Answer>('POST', path, body);

/**
 * Sent as it is by `register`, so these property names are also the names the cloud receives.
 */
export interface Registration {
  username: string;
  password: string;
  nickname?: string;
  phone?: string;
}

/**
 * `login` and `register` call `request` directly because they alone need the device id; `get` and
 * `post` have no way to pass that option.
 */
export const cloudAuth = {
  login: (username: string, password: string) =>
    request<LoginAnswer>('POST', '/auth/login', { username, password }, { withDeviceId: true }),
  register: (data: Registration) => request<RegisterAnswer>('POST', '/auth/register', data, { withDeviceId: true }),
  me: () => get<CloudUser>('/auth/me'),
  // The new token is merely returned; nothing in this method puts it to use.
  refresh: () => post<{ token: string }>('/auth/refresh'),
  // Translates to the cloud's field names. Both parameters are texts, so the compiler would not
  // notice them swapped.
  changePassword: (oldPassword: string, newPassword: string) =>
    post('/auth/password', { old_password: oldPassword, new_password: newPassword }),
};

/**
 * Any setting may be absent from the site's configuration, so whoever reads it needs a default.
 */
export const cloudPublic = {
  siteConfig: () => get<Partial<SiteConfig>>('/public/site-config'),
  listInspirationCategories: () => get<{ data: InspirationCategory[] }>('/public/inspiration/categories'),
};

/**
 * Goes out unchanged as the body of both recharge calls. The package and the amount are each
 * optional to the compiler, so the caller has to fill in the one that applies.
 */
export interface RechargeRequest {
  balance_type: BalanceType;
  package_id?: number;
  /** In yuan, where no package is chosen */
  amount?: number;
}

type VideoTaskAnswer = { task: CloudVideoTask };
/**
 * Shared by reading, refreshing and cancelling, which append to it. The escaping keeps an id
 * within one segment: "a/b" becomes "/client/videos/tasks/a%2Fb".
 */
const videoTask = (taskId: string) => `/client/videos/tasks/${encodeURIComponent(taskId)}`;

/**
 * The answer types are promises to the compiler and check nothing at run time. Fields marked
 * optional must be handled as missing by the caller, for example with an empty list.
 */
export const cloudClient = {
  myModels: () => get<{ models?: CloudModel[] }>('/client/models'),
  myPermissions: () => get<{ permissions?: Partial<CloudPermissions> }>('/client/permissions'),
  myBalance: () => get<{ balances?: CloudBalance[] }>('/client/balance'),
  myQuotas: () => get<CloudQuotas>('/client/quotas'),
  myBalanceLogs: (query: Query) => get<{ data: BalanceLogEntry[]; last_page: number }>('/client/balance-logs', query),
  // Typed as unknown, so a page must examine the answer before reading from it.
  myUsage: (query: Query) => get<unknown>('/client/usage', query),
  myBillingRules: () => get<{ billing_rules?: BillingRule[] }>('/client/billing-rules'),
  myPlans: () => get<{ plans?: UserPlan[] }>('/client/my-plans'),
  currentAnnouncement: () => get<{ announcement?: CloudAnnouncement | null }>('/client/announcement/current'),
  desktopMenu: () => get<{ overrides?: MenuOverrides }>('/client/desktop-menu'),

  videoCatalog: () => get<VideoCatalog>('/client/videos/catalog'),
  // A file cannot travel in a JSON body, hence the form. The kind is not derived from the file:
  // without the second argument even a video would be declared an image.
  uploadVideoReference(file: File, assetType: VideoAssetType = 'image') {
    const form = new FormData();
    form.append('file', file);
    form.append('asset_type', assetType);
    return post<{ asset: UploadedVideoAsset }>('/client/videos/reference-assets', form);
  },
  videoTasks: (query: Query) => get<{ data: CloudVideoTask[] }>('/client/videos/tasks', query),
  getVideoTask: (taskId: string) => get<VideoTaskAnswer>(videoTask(taskId)),
  refreshVideoTask: (taskId: string) => post<VideoTaskAnswer>(`${videoTask(taskId)}/refresh`),
  cancelVideoTask: (taskId: string) => post<VideoTaskAnswer>(`${videoTask(taskId)}/cancel`),
  videoUsage: (query: Query) => get<unknown>('/client/videos/usage', query),

  redeem: (code: string) => post<{ reward?: RedeemReward }>('/client/redeem', { code }),
  listStorePlans: () => get<{ plans?: StorePlan[] }>('/client/plans'),
  createOrder: (planId: number) => post<PaymentOrder>('/client/orders', { plan_id: planId }),
  // First the plan that is upgraded, then the one wanted. Both are plain numbers, so a swap would
  // compile.
  upgradePlan: (fromUserPlanId: number, planId: number) =>
    post<PaymentOrder>('/client/orders/upgrade', { from_user_plan_id: fromUserPlanId, plan_id: planId }),
  getOrder: (orderNo: string) => get<PaymentOrder>(`/client/orders/${orderNo}`),
  cancelOrder: (orderNo: string) => post<PaymentOrder>(`/client/orders/${orderNo}/cancel`),
  // Same body and answer type as `createOrder`, with only the path differing, so a caller can
  // switch between the two without other changes. The upgrade and recharge calls are paired in the
  // same way.
  createTianqueOrder: (planId: number) => post<PaymentOrder>('/client/orders/tianque', { plan_id: planId }),
  upgradePlanTianque: (fromUserPlanId: number, planId: number) =>
    post<PaymentOrder>('/client/orders/tianque/upgrade', { from_user_plan_id: fromUserPlanId, plan_id: planId }),
  syncTianqueOrder: (orderNo: string) => post<PaymentOrder>(`/client/orders/${orderNo}/tianque-sync`),
  getRechargeConfig: () => get<RechargeConfig>('/client/recharge/config'),
  createRechargeOrder: (data: RechargeRequest) => post<PaymentOrder>('/client/recharge/order', data),
  createRechargeOrderTianque: (data: RechargeRequest) => post<PaymentOrder>('/client/recharge/order/tianque', data),

  oemChannelProfile: () => get<{ projects?: OemProject[] }>('/client/oem-channel/profile'),
  oemChannelSummary: (query: Query) => get<{ summary?: OemChannelSummary }>('/client/oem-channel/summary', query),
  oemChannelOrders: (query: Query) =>
    get<{ data: OemChannelOrder[]; total: number }>('/client/oem-channel/orders', query),
  oemChannelCommissions: (query: Query) =>
    get<{ data: OemCommission[]; total: number }>('/client/oem-channel/commissions', query),
};
