import { useBackCloses } from '#ui/navigation/screen.tsx';
import { useOpener } from './use-opener.ts';

/** What Base UI tells about a key or tap that would close a layer. */
interface CloseRequest {
  event: Event;
  cancel(): void;
}

interface Layer {
  visible: boolean;
  /** Whether the user may close it. */
  dismissible: boolean;
  onClose: () => void;
}

/** The key or tap that has closed a layer: the one below gets it too, and stays. */
let spent: Event | undefined;

/** Back, Escape and a tap outside close the layer in front, never one below it. Returns what the layer's parts take. */
export function useLayer({ visible, dismissible, onClose }: Layer) {
  const isInFront = useBackCloses(visible, () => {
    if (dismissible) onClose();
  });
  return {
    onOpenChange(open: boolean, { event, cancel }: CloseRequest) {
      if (open) return;
      if (!dismissible || !isInFront() || event === spent || isOnToast(event)) return cancel();
      spent = event;
      onClose();
    },
    finalFocus: useOpener(visible),
  };
}

/** Toasts lie above all layers and belong to none. */
const isOnToast = ({ target }: Event) =>
  target instanceof Element && target.closest('[data-toasts]') !== null;
