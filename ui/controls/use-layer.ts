import { useEffect } from 'react';
import { useBackCloses } from '#ui/navigation/screen.tsx';
import { lastArrival, tellArrival } from './steady-input.ts';
import { useOpener } from './use-opener.ts';

/** What Base UI tells about a key or tap that would close a layer. */
interface CloseRequest {
  reason: string;
  event: Event;
  cancel(): void;
}

interface Layer {
  visible: boolean;
  /** Whether the user may close it. */
  dismissible: boolean;
  onClose: () => void;
}

/** In milliseconds. Who taps so soon after the layer has come means what lay there before, or taps a second time. */
const unseen = 600;

/** The key or tap that has closed a layer: the one below gets it too, and stays. */
let spent: Event | undefined;

/** Back, Escape and a tap outside close the layer in front, never one below it. Returns what the layer's parts take. */
export function useLayer({ visible, dismissible, onClose }: Layer) {
  const isInFront = useBackCloses(visible, () => {
    if (dismissible) onClose();
  });
  useEffect(() => {
    if (visible) tellArrival();
  }, [visible]);
  return {
    onOpenChange(open: boolean, { reason, event, cancel }: CloseRequest) {
      if (open) return;
      const isHasty = reason === 'outside-press' && event.timeStamp - lastArrival() < unseen;
      if (!dismissible || !isInFront() || event === spent || isHasty || isOnToast(event)) return cancel();
      spent = event;
      onClose();
    },
    finalFocus: useOpener(visible),
  };
}

/** Toasts lie above all layers and belong to none. */
const isOnToast = ({ target }: Event) =>
  target instanceof Element && target.closest('[data-toasts]') !== null;
