import { memo, useState, useSyncExternalStore } from 'react';
import styles from './host-logo.module.css';
import { resolveHostLogoSource } from './host-logo-source.ts';
import { subscribeAssetLogoChanges } from './synced-host-logos.ts';
import { useDrawnPicture } from './use-drawn-picture.ts';

interface HostLogoProps {
  name: string;
  /** As hosts store it. Without one that can be shown, a tile has the name's first letter. */
  logo?: string | undefined;
  size?: number;
}

export const HostLogo = memo(function HostLogo({ name, logo, size = 40 }: HostLogoProps) {
  const address = useSyncExternalStore(subscribeAssetLogoChanges, () => logoAddress(logo));
  const isBuiltin = address !== null && builtinAddresses.has(address);
  const drawn = useDrawnPicture(isBuiltin ? null : address);
  const picture = isBuiltin ? address : drawn;
  const [failedAddress, setFailedAddress] = useState<string | null>(null);
  const inner = Math.max(14, Math.round(size * 0.75));
  const tile = { width: inner, height: inner, borderRadius: Math.max(4, Math.round(size * 0.2)) };
  // By code points, or a name that begins with an emoji would show half of it.
  const [letter = '?'] = name.trim();
  return (
    <span className={styles.logo} style={{ width: size, height: size }} aria-hidden="true">
      {picture && picture !== failedAddress ? (
        <img
          className={styles.image}
          style={tile}
          src={picture}
          alt=""
          draggable={false}
          onError={() => setFailedAddress(picture)}
        />
      ) : picture === undefined ? null : (
        <span className={styles.letter} style={{ ...tile, fontSize: Math.max(9, Math.round(size * 0.4)) }}>
          {letter.toUpperCase()}
        </span>
      )}
    </span>
  );
});

/** Only their addresses: each picture loads when it is first shown. */
const builtinImages = import.meta.glob<string>('../../assets/logos/*.svg', {
  eager: true,
  query: '?url',
  import: 'default',
});
const builtinAddresses = new Set(Object.values(builtinImages));

function logoAddress(logo: string | undefined): string | null {
  const source = resolveHostLogoSource(logo);
  if (!source) return null;
  return 'uri' in source ? source.uri : (builtinImages[`../../assets/logos/${source.builtin}.svg`] ?? null);
}
