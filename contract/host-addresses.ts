/** Paths of the host beside the page's own files. */
export const hostAddress = {
  /** The WebSocket; wants the page's key as `key`. */
  link: '/link',
  /** Content of one of the app's files, named by `uri`; wants the page's key as `key`. */
  file: '/file',
  /** Followed by the route that a sign-in leads back to: "/return/authorize". */
  signInReturn: '/return/',
} as const;

/** Where the page keeps its key in `localStorage`. */
export const pageKeyName = 'velmora-key';
