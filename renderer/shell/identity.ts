// Under which name and icon the application shows itself.

export function deriveAbbr(name: string): string {
  const trimmed = name.trim();
  if (/^[\u4e00-\u9fa5]/.test(trimmed)) return trimmed.slice(0, 2);
  return (
    trimmed
      .replace(/[^a-z\d]/gi, '')
      .slice(0, 2)
      .toUpperCase() || 'TR'
  );
}

export const appName = runtimeConfig.appName || 'Trellisk';
/** A data URL; "" where the build has no icon, and a badge with `appAbbr` stands in its place. */
export const appIconUrl = runtimeConfig.iconDataUrl;
export const appAbbr = deriveAbbr(appName);
