/*
 * Maps each path of the app to a function that imports the module of its screen. The import stands
 * inside the function, so a screen's code is loaded when `load` is called and not with this table.
 * The modules in this folder mostly just pass a screen on as their default export, which keeps the
 * screens themselves free of routing. The Record type ties the keys to Path, so a key that isn't
 * in that type fails to compile. scripts/first-screen-modules.ts names the file of '/' by its
 * path, too: whoever moves that file must change both places.
 */
import type { Path } from '#ui/navigation/paths.ts';
import type { Route } from '#ui/navigation/routes.ts';

/** Every screen of the app. */
export const routeTable: Record<Path, Route> = {
  '/': { load: () => import('./(tabs)/index.tsx') },
  '/sessions': { load: () => import('./(tabs)/sessions.tsx') },
  '/more': { load: () => import('./(tabs)/more.tsx') },

  '/terminal': { load: () => import('./terminal.tsx') },
  '/host-form': { load: () => import('./host-form.tsx') },

  '/host-groups': { load: () => import('./host-groups.tsx') },
  '/host-group-form': { load: () => import('./host-group-form.tsx') },
  '/credentials': { load: () => import('./credentials.tsx') },
  '/credential-form': { load: () => import('./credential-form.tsx') },
  '/network-proxies': { load: () => import('./network-proxies.tsx') },
  '/snippets': { load: () => import('./snippets.tsx') },
  '/snippet-form': { load: () => import('./snippet-form.tsx') },
  '/snippet-groups': { load: () => import('./snippet-groups.tsx') },
  '/snippet-group-form': { load: () => import('./snippet-group-form.tsx') },

  '/sftp': { load: () => import('./sftp.tsx') },
  '/port-forwarding': { load: () => import('./port-forwarding.tsx') },
  '/port-forward-rule': { load: () => import('./port-forward-rule.tsx') },

  '/assistant': { load: () => import('./assistant.tsx') },
  '/ai': { load: () => import('./ai.tsx') },
  '/ai-profile': { load: () => import('./ai-profile.tsx') },
  '/ai-history': { load: () => import('./ai-history.tsx') },

  '/settings': { load: () => import('./settings.tsx') },
  '/appearance': { load: () => import('./appearance.tsx') },
  '/application-settings': { load: () => import('./application-settings.tsx') },
  '/terminal-settings': { load: () => import('./terminal-settings.tsx') },
  '/keyword-highlight': { load: () => import('./keyword-highlight.tsx') },
  '/keyword-highlight-rule': { load: () => import('./keyword-highlight-rule.tsx') },
  '/sync': { load: () => import('./sync.tsx') },
  '/account': { load: () => import('./account.tsx') },
  '/zorvane': { load: () => import('./zorvane.tsx') },
  '/zorvane-profile': { load: () => import('./zorvane-profile.tsx') },
  '/diagnostics': { load: () => import('./diagnostics.tsx') },
  '/about': { load: () => import('./about.tsx') },

  // Opened from outside the app; it leads on by itself.
  '/active-terminal': {
    // Nobody stays on this screen, so it is the only entry that sets more than `load`: it turns
    // the transition off and allows no swipe back.
    load: () => import('./active-terminal.tsx'),
    transition: 'none',
    swipeBack: false,
  },
};
