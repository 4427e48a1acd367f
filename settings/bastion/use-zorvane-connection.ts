import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  connectFromZorvaneForm,
  joinZorvaneConnection,
  leaveZorvaneConnection,
} from '#session/bastion/zorvane-form.host.ts';
import type { ZorvaneProfile } from '#session/bastion/zorvane-profile.ts';

interface ZorvaneConnectionOptions {
  id: string;
  /** It was begun before this page was loaded. */
  isRunning: boolean;
  onConnected: () => void;
  onFailure: (error: unknown) => void;
}

/** The user allows the app at an instance, in the browser. The host waits for that, also while the page is away. */
export function useZorvaneConnection({ id, isRunning, onConnected, onFailure }: ZorvaneConnectionOptions) {
  const [isWaiting, setIsWaiting] = useState(isRunning);
  /** The attempt that counts. */
  const newest = useRef<Promise<boolean> | null>(null);
  const leave = () => void leaveZorvaneConnection(id).catch(() => {});
  const follow = useEffectEvent(async (attempt: Promise<boolean>) => {
    newest.current = attempt;
    setIsWaiting(true);
    try {
      const isConnected = await attempt;
      if (newest.current !== attempt) return;
      setIsWaiting(false);
      if (isConnected) onConnected();
    } catch (error) {
      if (newest.current !== attempt) return;
      setIsWaiting(false);
      onFailure(error);
      leave();
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once; a reload doesn't come here, and so ends nothing.
  useEffect(() => {
    if (isRunning) void follow(joinZorvaneConnection(id));
    return () => {
      newest.current = null;
      leave();
    };
  }, []);
  return {
    isWaiting,
    /** Opens the instance's page, anew while one is waited for. */
    connect: (edited: ZorvaneProfile, opened: ZorvaneProfile | null) =>
      void follow(connectFromZorvaneForm(edited, opened)),
    giveUp() {
      newest.current = null;
      setIsWaiting(false);
      leave();
    },
  };
}
