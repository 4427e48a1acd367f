/*
 * Draws a list of 5,000 hosts, a bar of icons and the parts of a layers' library, with no logic
 * behind them. It is a floor for the size and start of a real app built from the same pieces.
 */
import { AlertDialog } from '@base-ui/react/alert-dialog';
import { Drawer } from '@base-ui/react/drawer';
import { Switch } from '@base-ui/react/switch';
import { Toast } from '@base-ui/react/toast';
import { Server, Settings, SquareTerminal } from 'lucide-react';
import { createRoot } from 'react-dom/client';
import { VList } from 'virtua';
import '@fontsource-variable/inter/wght.css';

// What an app of this kind can't do without, and nothing behind it: a list, tabs, and the layers' library.

const hosts = Array.from({ length: 5000 }, (_, index) => `web-${index}.example`);
/**
 * Shared by the lines of the list and the bar below it.
 */
const row = { display: 'flex', gap: 12, padding: 16 };

// The column's full height and `flex: 1` give the list a bounded height, which it needs to draw
// only the rows in view. The drawer and dialog have no trigger and stay closed; they are here so
// that their code is loaded.
createRoot(document.getElementById('root') as HTMLElement).render(
  <Toast.Provider>
    <div style={{ display: 'flex', flexDirection: 'column', height: '100vh', fontFamily: 'Inter Variable' }}>
      <VList style={{ flex: 1 }}>
        {hosts.map((name) => (
          <div key={name} style={row}>
            <Server />
            <span>{name}</span>
            <Switch.Root aria-label={name}>
              <Switch.Thumb />
            </Switch.Root>
          </div>
        ))}
      </VList>
      <nav style={row}>
        <Server />
        <SquareTerminal />
        <Settings />
      </nav>
    </div>
    <Drawer.Root>
      <Drawer.Portal>
        <Drawer.Popup />
      </Drawer.Portal>
    </Drawer.Root>
    <AlertDialog.Root>
      <AlertDialog.Portal>
        <AlertDialog.Popup />
      </AlertDialog.Portal>
    </AlertDialog.Root>
  </Toast.Provider>,
);
