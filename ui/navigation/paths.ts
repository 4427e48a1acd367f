/** Every screen by its path, with the parameters that it reads. They travel as texts. */
export const screenParameters = {
  '/': [],
  '/sessions': [],
  '/more': [],
  '/about': [],
  '/account': [],
  '/active-terminal': [],
  '/ai': [],
  '/ai-history': ['scopeType', 'scopeTargetId'],
  '/ai-profile': ['mode', 'profileId'],
  '/appearance': [],
  '/application-settings': [],
  '/assistant': ['fromTerminal'],
  '/credential-form': ['kind', 'credentialId'],
  '/credentials': [],
  '/diagnostics': [],
  '/host-form': ['hostId'],
  '/host-group-form': ['groupId', 'parentId'],
  '/host-groups': [],
  '/keyword-highlight': [],
  '/keyword-highlight-rule': ['ruleIndex'],
  '/network-proxies': ['proxyId'],
  '/port-forward-rule': ['ruleId', 'source'],
  '/port-forwarding': [],
  '/settings': [],
  '/sftp': ['sessionId', 'hostId', 'textFile', 'directory'],
  '/snippet-form': ['snippetId'],
  '/snippet-group-form': ['groupId'],
  '/snippet-groups': [],
  '/snippets': [],
  '/sync': ['mode'],
  '/terminal': ['sessionId', 'hostId', 'mode', 'overlay'],
  '/terminal-settings': [],
  '/zorvane': [],
  '/zorvane-profile': ['profileId', 'newId'],
} as const satisfies Record<string, readonly string[]>;

/**
 * Derived from the table, so a new screen becomes a valid path by its entry there.
 */
export type Path = keyof typeof screenParameters;

/**
 * `satisfies` demands that each tab is also in the table, while `as const` keeps the exact texts
 * from which `TabPath` is made.
 */
const tabPaths = ['/', '/sessions', '/more'] as const satisfies readonly Path[];

export type TabPath = (typeof tabPaths)[number];

/** What a screen may be given; an undefined parameter counts as absent. */
export type ParametersOf<Screen extends Path> = {
  /**
   * For `/ai-profile` this gives `mode` and `profileId`; a path with an empty list gets no names
   * at all.
   */
  readonly [Name in (typeof screenParameters)[Screen][number]]?: string | undefined;
};

/**
 * Widened to strings because `includes` on the exact tuple would accept only a tab. The match is
 * exact: `/settings` gives false, and so does an unknown text from kept history.
 */
export const isTabPath = (path: string): path is TabPath => (tabPaths as readonly string[]).includes(path);
