// The parameters of a brand, read from environment variables and checked.
import { createHash } from 'node:crypto';
import { Refusal } from '../common.mjs';

/**
 * Anchored at both ends, so the whole value must fit. OEM_PROJECT_KEY and APP_VERSION also accept
 * empty text, which is how an optional parameter stays unset; APP_ID refuses two dots in a row.
 */
const FORMS = {
  APP_NAME: /^(?:[\w\u4e00-\u9fa5-]|[^\S\n\v\f\r\u2028\u2029]){1,50}$/, // any white space but a line break
  PLATFORM: /^(win|mac)$/,
  BUILD_MODE: /^(normal|oem)$/,
  OEM_PROJECT_KEY: /^([a-z\d][a-z\d-]{0,62}[a-z\d])?$/,
  APP_ID: /^(?!.*\.\.)[A-Za-z\d][\w.-]{2,150}$/,
  APP_VERSION: /^(\d{1,4}\.\d{1,4}\.\d{1,4}([-+][A-Za-z\d.-]+)?)?$/,
};

/** Outside services that a packaged build only knows from its configuration, by their fields there. */
const SERVICE_VARIABLES = {
  duomiApiBase: 'DUOMI_API_BASE',
  skillMarketApi: 'SKILL_MARKET_API',
  skillMarketPage: 'SKILL_MARKET_PAGE',
  skillMarketHost: 'SKILL_MARKET_HOST',
};

export const isApplicationId = (text) => FORMS.APP_ID.test(text);

function checked(name, value) {
  if (!FORMS[name].test(value)) throw new Refusal(`invalid ${name}: ${value}`);
  return value;
}

const trimmed = (value) => String(value ?? '').trim();
/**
 * Lets paths be appended with a single slash, as in the default update URL.
 */
const withoutClosingSlashes = (address) => address.replace(/\/+$/, '');

/** Fails at the first parameter that is missing or wrong. */
export function readParameters(env) {
  function required(name) {
    // An empty variable counts as missing, just like one that is not set.
    if (!env[name]) throw new Refusal(`missing env: ${name}`);
    return env[name];
  }
  const buildId = required('BUILD_ID');
  const appName = checked('APP_NAME', required('APP_NAME'));
  const domain = withoutClosingSlashes(required('DOMAIN'));
  const apiDomain = withoutClosingSlashes(required('API_DOMAIN'));
  const platform = checked('PLATFORM', required('PLATFORM'));
  const iconPath = trimmed(env.ICON_LOCAL_PATH);
  // The URL is demanded only where no local icon is given; with a local path it stays empty even
  // if the variable is set.
  const iconUrl = iconPath ? '' : required('ICON_URL');
  const options = parseBuildOptions(env.BUILD_OPTIONS);
  // The environment goes before BUILD_OPTIONS, where the same parameter has a lower-case key:
  // APP_ID is looked up as `app_id`. Blank values count as absent in both.
  const optional = (name) => trimmed(env[name]) || trimmed(options[name.toLowerCase()]);
  const services = Object.entries(SERVICE_VARIABLES).map(([field, name]) => [field, trimmed(env[name])]);
  return {
    buildId,
    appName,
    domain,
    apiDomain,
    platform,
    iconPath,
    iconUrl,
    executableName: safeExecutableName(appName),
    buildMode: checked('BUILD_MODE', optional('BUILD_MODE') || 'normal'),
    oemProjectKey: checked('OEM_PROJECT_KEY', optional('OEM_PROJECT_KEY')),
    appId: checked('APP_ID', optional('APP_ID') || applicationIdOf(domain)),
    updateUrl: normalizeUpdateUrl(optional('UPDATE_URL') || `${domain}/updates/`),
    appVersion: checked('APP_VERSION', optional('APP_VERSION')),
    services: Object.fromEntries(services.filter(([, address]) => address)),
    isDryRun: trimmed(env.DRY_RUN) === '1',
  };
}

function parseBuildOptions(text) {
  let options;
  try {
    options = JSON.parse(trimmed(text) || '{}');
  } catch (error) {
    throw new Refusal(`invalid BUILD_OPTIONS JSON: ${error.message}`);
  }
  // Valid JSON may still be null, a list or a number, none of which can be looked up by parameter
  // name.
  if (options && typeof options === 'object' && !Array.isArray(options)) return options;
  throw new Refusal('BUILD_OPTIONS must be a JSON object');
}

/** A name without usable characters, an all-Chinese one for instance, still gets the same one at every build. */
function safeExecutableName(appName) {
  // Spaces become hyphens before other characters are removed, so words stay apart: "My App!"
  // gives "My-App". Hyphens left doubled or at the ends go last.
  const name = appName
    .replace(/\s+/g, '-')
    .replace(/[^\w-]/g, '')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
  // With fewer than two characters left, the name comes from a hash of the full app name, so it
  // depends on nothing but that name.
  return name.length >= 2 ? name : `App-${createHash('md5').update(appName).digest('hex').slice(0, 8)}`;
}

function applicationIdOf(domain) {
  if (!URL.canParse(domain)) throw new Refusal(`invalid DOMAIN: ${domain}`);
  const { hostname } = new URL(domain);
  // Some URLs parse without a host, such as those of the `file:` scheme.
  if (!hostname) throw new Refusal(`invalid DOMAIN host: ${domain}`);
  // The host reversed, with a suffix: `shop.example.com` gives `com.example.shop.app`.
  return `${hostname.split('.').reverse().join('.')}.app`;
}

function normalizeUpdateUrl(text) {
  if (!URL.canParse(text)) throw new Refusal(`invalid UPDATE_URL: ${text}`);
  const url = new URL(text);
  if (!['http:', 'https:'].includes(url.protocol)) throw new Refusal(`invalid UPDATE_URL protocol: ${text}`);
  // Fragment and query go before the slash is checked, so that it ends the path: `/updates?a=1`
  // becomes `/updates/`.
  url.hash = '';
  url.search = '';
  return url.href.endsWith('/') ? url.href : `${url.href}/`;
}
