/*
 * Holds the operator's settings for labels, payment channels, registration, agreements, the
 * default chat model and the customer service card. Each part starts from local storage, passed
 * through a reader that fills gaps with defaults, so the store has usable values before any
 * request. `fetch` asks the cloud and hands an object answer to `apply`, which updates the parts
 * one by one. Each update changes the shown value and the stored one together, so the next start
 * begins where this one ended.
 */
import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type { BalanceType } from '#common/cloud/account';
import type { SiteConfig } from '#common/cloud/site';
import { cloudPublic } from '../cloud/endpoints';
import { readStored, writeStored } from '../storage';

interface CustomerServiceCard {
  title: string;
  image_url: string;
  source?: string;
  project_key: string | null;
}

type Fields = Record<string, unknown>;

/**
 * Null, text and numbers become an object without fields, so the readers can destructure whatever
 * arrives without throwing.
 */
const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value ? (value as Fields) : {});
const isObject = (value: unknown) => typeof value === 'object' && value !== null;
/**
 * Empty text counts as missing: a stored credit of "" gives the default label.
 */
const textOr = (value: unknown, otherwise: string) => (typeof value === 'string' && value ? value : otherwise);
/**
 * Only a real boolean is taken; "no" or 1 gives the default.
 */
const flagOr = (value: unknown, otherwise: boolean) => (typeof value === 'boolean' ? value : otherwise);

// Each part is read by the same rules from the cloud's answer and from the storage, unless a line says otherwise.

function readLabels(value: unknown) {
  const { token, credit } = fieldsOf(value);
  return { token: textOr(token, '金币'), credit: textOr(credit, '积分') };
}

function readPayment(value: unknown) {
  const { wechat, tianque } = fieldsOf(value);
  return { wechat: flagOr(wechat, true), tianque: flagOr(tianque, true) };
}

function readRegister(value: unknown) {
  return { enabled: flagOr(fieldsOf(value).enabled, true) };
}

function readAgreements(value: unknown) {
  const { register, privacy } = fieldsOf(value);
  const read = (agreement: unknown, title: string) => ({
    title: textOr(fieldsOf(agreement).title, title),
    content: textOr(fieldsOf(agreement).content, ''),
  });
  return { register: read(register, '注册协议'), privacy: read(privacy, '隐私协议') };
}

function readChatDefaultModel(value: unknown) {
  const { provider_id, model_id } = fieldsOf(value);
  return { provider_id: textOr(provider_id, ''), model_id: textOr(model_id, '') };
}

/**
 * A card needs both a title and an image after trimming: ' 客服 ' becomes '客服', while a title of ' '
 * makes the whole result null. `source` is left out unless it is text, since spreading false adds
 * nothing.
 */
function normalizeCustomerService(value: unknown): CustomerServiceCard | null {
  const { title, image_url, source, project_key } = fieldsOf(value);
  const card = { title: textOr(title, '').trim(), image_url: textOr(image_url, '').trim() };
  if (!card.title || !card.image_url) return null;
  return {
    ...card,
    ...(typeof source === 'string' && { source }),
    project_key: typeof project_key === 'string' ? project_key : null,
  };
}

/** What the operator of the cloud decides for this build. The last known state holds until the cloud answers. */
export const useSiteConfigStore = defineStore('siteConfig', () => {
  /** A part of the configuration that outlives a restart. */
  function keep<Part>(name: string, read: (value: unknown) => Part) {
    const key = `site_config_${name}`;
    const part = shallowRef(read(readStored(key)));
    const update = (value: Part) => {
      part.value = value;
      // Of the readers only the one for customer service can give null, and its key is then
      // removed, so that an old card does not return at the next start.
      if (value) writeStored(key, value);
      else localStorage.removeItem(key);
    };
    return [part, update] as const;
  }

  const [labels, setLabels] = keep('currency', readLabels);
  const [payment, setPayment] = keep('payment', readPayment);
  const [register, setRegister] = keep('register', readRegister);
  const [agreements, setAgreements] = keep('agreements', readAgreements);
  const [chatDefaultModel, setChatDefaultModel] = keep('chat_default_model', readChatDefaultModel);
  const [customerService, setCustomerService] = keep('customer_service', normalizeCustomerService);

  function labelOf(type: BalanceType | string): string {
    // Every type other than 'credit' gets the token label.
    return type === 'credit' ? labels.value.credit : labels.value.token;
  }

  function apply(answer: Partial<SiteConfig>) {
    // Has no guard, unlike the parts below: an answer without `currency` puts the default labels
    // back, in the storage too.
    setLabels(readLabels(answer.currency));
    if (isObject(answer.payment)) {
      // A channel that the answer does not name is off, unlike one that the storage does not know.
      setPayment({ wechat: Boolean(answer.payment?.wechat), tianque: Boolean(answer.payment?.tianque) });
    }
    if (isObject(answer.register)) setRegister(readRegister(answer.register));
    if (isObject(answer.agreements)) setAgreements(readAgreements(answer.agreements));
    if (isObject(answer.chat_default_model)) setChatDefaultModel(readChatDefaultModel(answer.chat_default_model));
    // The presence of the key decides here, not its value: null removes the card, a missing key
    // leaves it as it is.
    if ('customer_service' in answer) setCustomerService(normalizeCustomerService(answer.customer_service));
  }

  async function fetch() {
    // A failed request becomes undefined, which the next line ignores, so the known state stays
    // and the caller sees no rejection.
    const answer = await cloudPublic.siteConfig().catch(() => undefined);
    if (isObject(answer)) apply(answer as Partial<SiteConfig>);
  }

  return { labels, payment, register, agreements, chatDefaultModel, customerService, labelOf, fetch };
});
