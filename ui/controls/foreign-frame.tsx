import { useRef, useState } from 'react';
import { hostAddress, siteOfFrames } from '#contract/host-addresses.ts';

interface ForeignFrameProps {
  title: string;
  className?: string | undefined;
  /** HTML. */
  content: string | Promise<string>;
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
  const isFilled = useRef(false);
  return (
    <iframe
      title={title}
      className={className}
      src={address}
      sandbox="allow-scripts"
      onLoad={({ currentTarget: frame }) => {
        if (isFilled.current) return onLoad(frame);
        isFilled.current = true;
        // Its origin has no name.
        const fill = (page: string) => frame.contentWindow?.postMessage(page, '*');
        // Who makes the content learns how that has failed.
        Promise.resolve(content).then(fill, () => {});
      }}
    />
  );
}
