// What the operator of the cloud sets for everybody: the site configuration, the announcement and the menu.

interface Agreement {
  title: string;
  /** HTML of the cloud; sanitise it before showing it. */
  content: string;
}

export interface SiteConfig {
  /** Names of the two balances. */
  currency: { token: string; credit: string };
  payment: { wechat: boolean; tianque: boolean };
  register: { enabled: boolean };
  agreements: { register: Agreement; privacy: Agreement };
  chat_default_model: { provider_id: string; model_id: string };
  customer_service: { title: string; image_url: string; source?: string; project_key?: string } | null;
}

export interface CloudAnnouncement {
  id: number;
  title: string;
  /** HTML of the cloud; sanitise it before showing it. */
  content: string;
  updated_at: string;
}

/** By page path (`/chat`) or group (`group:ai-creation`). */
export type MenuOverrides = Record<string, { visible?: boolean; title?: string }>;
