/** Headers of the app's page. It runs nothing but its own files; xterm.js writes styles into it. */
export const pagePolicy = (host: string) => ({
  'content-security-policy': [
    "default-src 'none'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "font-src 'self' data: blob:",
    "media-src 'self' blob:",
    // Some browsers don't count a WebSocket to the same address as "self".
    `connect-src 'self' ws://${host}`,
    "worker-src 'self' blob:",
    "frame-src 'self' blob:",
    "manifest-src 'self'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; '),
  // No site that opened the page keeps a hand on it, but the page sees when a sign-in window is closed.
  'cross-origin-opener-policy': 'same-origin-allow-popups',
});
