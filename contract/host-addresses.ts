/** Paths of the host beside the page's own files. */
export const hostAddress = {
  /** The WebSocket; wants `run`, `browser` and `build` of the page, and a fresh `nonce` that the host signs. */
  link: '/link',
  /** Content of one of the app's files, named by `uri`; wants the `browser` and its `signature`. */
  file: '/file',
  /**
   * Followed by a one-time code. In a query, another program's page could get it, which the browser keeps for all queries.
   */
  enter: '/enter/',
  /**
   * Where a browser shows that it was let in before: the host's question follows, signed by the browser, which also names
   * itself.
   */
  comeBack: '/come-back/',
  /** Tells a browser without a login how to get in. */
  login: '/login',
  /** Followed by the page request that wants a sign-in. It leads on to the service. */
  signIn: '/sign-in/',
  /** Followed by the route that a sign-in leads back to: "/return/authorize". */
  signInReturn: '/return/',
  /** The text editor's page, as the content of a frame. */
  editor: '/editor.html',
  /** An empty page for frames, followed by anything: no program that had our port can have left one there. */
  frame: '/frame/',
} as const;

/** Another site than the page's, so that browsers give its frames another process. */
export const siteOfFrames = (pageHost: string): string =>
  pageHost.startsWith('localhost') ? pageHost.replace('localhost', '127.0.0.1') : `x${pageHost}`;

/** One more for pictures that nobody has asked for: what they keep busy holds up no text editor. */
export const siteOfPictures = (pageHost: string): string =>
  pageHost.startsWith('localhost') ? `y.${pageHost}` : `y${pageHost}`;

/** The page that such frames belong to. */
export const ownerOfFrames = (frameHost: string): string =>
  frameHost.startsWith('127.0.0.1')
    ? frameHost.replace('127.0.0.1', 'localhost')
    : frameHost.replace(/^[xy]\.?/, '');
