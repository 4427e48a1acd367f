import { Suspense, useState } from 'react';
import { useInteractionState } from '#terminal/interaction/use-interaction-state.ts';
import { type DockToolProps, dockTools } from './dock-tools.tsx';

/** The tool that lies over the terminal, one at a time. */
export function DockOverlays(of: DockToolProps) {
  const { overlay } = useInteractionState(of.interactions);
  const [last, setLast] = useState(overlay);
  if (overlay && overlay !== last) setLast(overlay);
  const tool = dockTools.find(({ id }) => id === last);
  if (!tool || !('Overlay' in tool)) return null;
  return (
    <Suspense>
      <tool.Overlay
        // The overlay of another session begins anew.
        key={`${last} ${of.session.sessionId}`}
        {...of}
        visible={overlay === last}
        onClose={() => of.interactions.closeOverlay()}
      />
    </Suspense>
  );
}
