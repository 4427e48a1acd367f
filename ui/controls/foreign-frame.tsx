import { useEffect, useState } from 'react';
import { hostAddress, siteOfFrames } from '#contract/host-addresses.ts';

interface ForeignFrameProps {
  title: string;
  className?: string | undefined;
  /** HTML. Null while it is read: the frame can be loaded meanwhile. */
  content: string | null;
  /** The content stands there, with its pictures. */
  onLoad: (frame: HTMLIFrameElement) => void;
}

/**
 * For what strangers have made. It can reach nothing, and has a process of its own: what takes for ever to read or to draw
 * holds up only the frame.
 */
export function ForeignFrame({ title, className, content, onLoad }: ForeignFrameProps) {
  const [address] = useState(
    () => `http://${siteOfFrames(location.host)}${hostAddress.frame}${crypto.randomUUID()}`,
  );
  const [frame, setFrame] = useState<HTMLIFrameElement | null>(null);
  useEffect(() => {
    // The frame's origin has no name.
    if (content !== null) frame?.contentWindow?.postMessage(content, '*');
  }, [frame, content]);
  return (
    <iframe
      title={title}
      className={className}
      src={address}
      sandbox="allow-scripts"
      onLoad={({ currentTarget }) => (frame ? onLoad(frame) : setFrame(currentTarget))}
    />
  );
}
