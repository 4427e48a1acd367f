/** Paths of the host beside the page's own files. */
export const hostAddress = {
  /** The WebSocket; wants the host's `run` and a fresh `nonce` that the host signs. */
  link: '/link',
  /** Content of one of the app's files, named by `uri`; wants its `signature`. */
  file: '/file',
  /** Tells a browser without a login how to get in. */
  login: '/login',
  /** Followed by the route that a sign-in leads back to: "/return/authorize". */
  signInReturn: '/return/',
  /** The text editor's page, as the content of a frame that is cut off from everything. */
  editor: '/editor.html',
} as const;
