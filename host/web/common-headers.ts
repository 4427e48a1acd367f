/** No other site may embed or read what the host answers, and no site that the page leads to learns its address. */
export const commonHeaders = {
  'x-content-type-options': 'nosniff',
  'referrer-policy': 'no-referrer',
  'cross-origin-resource-policy': 'same-origin',
  // Pages of other ports, such as those behind a port forward, get a process of their own: one could keep ours busy for ever.
  'origin-agent-cluster': '?1',
};
