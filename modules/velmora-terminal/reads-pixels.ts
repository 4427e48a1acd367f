/**
 * Whether a canvas tells what was drawn on it. Some browsers answer with noise instead, so that no page knows them again;
 * others only change a colour's last bit.
 */
export function readsPixels(): boolean {
  const context = document.createElement('canvas').getContext('2d');
  if (!context) return false;
  const color = [16, 32, 48];
  context.fillStyle = `rgb(${color})`;
  context.fillRect(0, 0, 1, 1);
  const { data } = context.getImageData(0, 0, 1, 1);
  return color.every((part, index) => Math.abs(part - (data[index] ?? 0)) < 4);
}
