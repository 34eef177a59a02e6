/** "1.5 KB" */
export function formatSize(bytes: number, megabyteDecimals = 1): string {
  if (bytes < 1024) return `${bytes} B`;
  const kilobytes = bytes / 1024;
  // 1536 bytes give 1.5 KB; from 1024 KB on a second division gives megabytes, and only these heed
  // megabyteDecimals.
  return kilobytes < 1024 ? `${kilobytes.toFixed(1)} KB` : `${(kilobytes / 1024).toFixed(megabyteDecimals)} MB`;
}

/** "2026-03-09 08:05" by the user's clock */
export function formatTime(time: string): string {
  if (!time) return '';
  const date = new Date(time);
  // Text that is no date is returned as it came instead of as a row of NaN.
  if (Number.isNaN(date.getTime())) return time;
  const pad = (number: number) => String(number).padStart(2, '0');
  // getMonth counts from 0, so March is 2.
  const day = [date.getFullYear(), pad(date.getMonth() + 1), pad(date.getDate())].join('-');
  return `${day} ${pad(date.getHours())}:${pad(date.getMinutes())}`;
}

/** "2026-03-09" by the user's clock */
export function formatDay(time: string): string {
  // Checked first, since cutting at the blank would turn "not yet" into "not".
  return Number.isNaN(Date.parse(time)) ? time : formatTime(time).replace(/ .*/, '');
}
