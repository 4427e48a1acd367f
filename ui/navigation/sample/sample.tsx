// The navigation with screens that do nothing else, for its browser tests and for trying out a change to it.
import { StrictMode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import '#ui/theme/colors.css';
import '#ui/theme/page.css';
import { i18n } from '#core/localization/i18n.ts';
import { AppTabs } from '#ui/navigation/app-tabs.tsx';
import { startBrowserHistory } from '#ui/navigation/browser-history.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import { type Path, screenParameters } from '#ui/navigation/paths.ts';
import { installRoutes, type Route } from '#ui/navigation/routes.ts';
import { useBackCloses, useFocusEffect, useParameters } from '#ui/navigation/screen.tsx';
import { ScreenStack } from '#ui/navigation/screen-stack.tsx';

/**
 * Shown for nearly every path, so two screens differ only in their heading and in the state they
 * hold. Count and visits reveal whether a screen was kept or built anew.
 */
function SampleScreen({ path }: { path: Path }) {
  // Only `/host-form` is given a hostId here; elsewhere it is absent and becomes an empty text.
  const { hostId = '' } = useParameters<'/host-form'>();
  const [count, setCount] = useState(0);
  const [hasLayer, setHasLayer] = useState(false);
  const [visits, setVisits] = useState(0);
  // Goes up whenever the screen comes to the front again. In development, StrictMode runs effects
  // twice on mounting, so a new screen can begin at 2.
  useFocusEffect(() => setVisits((before) => before + 1));
  useBackCloses(hasLayer, () => setHasLayer(false));

  const actions = {
    // The name is also the button's key, so each click puts a new button in place of the old.
    [`Count ${count}`]: () => setCount(count + 1),
    'Open screen': () => navigation.push('/host-form', { hostId: `${hostId}1` }),
    'Open transit screen': () => navigation.push('/diagnostics'),
    'Open failing screen': () => navigation.push('/about'),
    'Rename screen': () => navigation.setParameters('/host-form', { hostId: 'renamed' }),
    'Replace screen': () => navigation.replace('/host-form', { hostId: 'replaced' }),
    'Dismiss to settings': () => navigation.dismissTo('/settings'),
    'Open settings': () => navigation.push('/settings'),
    'Open layer': () => setHasLayer(true),
    Back: () => navigation.back(),
  };
  return (
    <div data-testid="scroller" style={{ flex: 1, overflow: 'auto', padding: 24 }}>
      <h1>{`${path} ${hostId}`.trim()}</h1>
      <p>Visits: {visits}</p>
      {Object.entries(actions).map(([name, run]) => (
        <button key={name} type="button" onClick={run}>
          {name}
        </button>
      ))}
      {hasLayer && (
        <div role="dialog" aria-label="Layer">
          <button
            type="button"
            onClick={() => {
              // When the host form is already loaded, the push changes the stack within this same
              // click, before React has drawn the layer as closed.
              setHasLayer(false);
              navigation.push('/host-form', { hostId: 'from layer' });
            }}
          >
            Close layer and open screen
          </button>
        </div>
      )}
      <div style={{ height: 2000 }} />
    </div>
  );
}

/**
 * Throws while rendering, not while loading, so the load succeeds and the error reaches the
 * boundary in `ScreenContent`.
 */
function FailingScreen(): never {
  throw new Error('This screen always fails.');
}

/**
 * The copy serves for its keys: the loop replaces each list of parameters with a route, which is
 * why the cast is needed.
 */
const routes = { ...screenParameters } as unknown as Record<Path, Route>;
for (const path of Object.keys(routes) as Path[]) {
  routes[path] = { load: async () => ({ default: () => SampleScreen({ path }) }) };
}
// These two follow the loop, which would otherwise overwrite them.
routes['/about'] = { load: async () => ({ default: FailingScreen }) };
routes['/diagnostics'] = { ...routes['/diagnostics'], transition: 'fade', swipeBack: false };

// Has to come before a screen is loaded or drawn, as both look up the table set here.
installRoutes(routes);
await i18n.changeLanguage('en-US');
await startBrowserHistory();
createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>
    <ScreenStack>
      <AppTabs isSyncWaiting={false} />
    </ScreenStack>
  </StrictMode>,
);
