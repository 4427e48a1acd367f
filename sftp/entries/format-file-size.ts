/** A number of bytes for the eye: "1.3 KB", "12 KB". */
export const formatFileSize = (bytes: number): string => inUnits(bytes, 10);

/** With a decimal for larger amounts, too: "12.3 KB". */
export const formatSystemdBytes = (bytes: number): string => inUnits(bytes, Number.POSITIVE_INFINITY);

const units = ['B', 'KB', 'MB', 'GB', 'TB'];

/** From `whole` on without a decimal. */
function inUnits(bytes: number, whole: number): string {
  if (!Number.isFinite(bytes) || bytes <= 0) return '0 B';
  let unit = 0;
  let amount = bytes;
  for (; amount >= 1024 && unit < units.length - 1; unit++) amount /= 1024;
  return `${amount.toFixed(amount >= whole || unit === 0 ? 0 : 1)} ${units[unit]}`;
}
