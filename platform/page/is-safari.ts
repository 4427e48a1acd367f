/** Whether this is Safari's engine, which every browser on an iPhone has. */
export const isSafari = navigator.vendor.startsWith('Apple');
