import { type ComponentPropsWithRef, useState } from 'react';

interface ForeignImageProps extends Omit<ComponentPropsWithRef<'img'>, 'onLoad'> {
  src: string;
  onError: () => void;
}

/** Each takes four bytes, and a dozen pictures stand in a list. One with more is an error. */
const mostPixels = 8_000_000;

/** A picture from elsewhere. Some kilobytes can unpack into gigabytes, so it is not painted before its size is known. */
export function ForeignImage({ onError, style, ...image }: ForeignImageProps) {
  const { src } = image;
  const [checked, setChecked] = useState('');
  return (
    // biome-ignore lint/a11y/useAltText: it comes with the others.
    <img
      {...image}
      style={{ ...style, ...(checked !== src && { visibility: 'hidden' }) }}
      onError={onError}
      onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
        naturalWidth * naturalHeight > mostPixels ? onError() : setChecked(src)
      }
    />
  );
}
