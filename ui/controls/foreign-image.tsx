import { type ComponentPropsWithRef, useState } from 'react';

interface ForeignImageProps extends Omit<ComponentPropsWithRef<'img'>, 'onLoad'> {
  src: string;
  /** Each takes four bytes. A picture with more is an error. */
  mostPixels: number;
  onError: () => void;
}

/** A picture from elsewhere. Some kilobytes can unpack into gigabytes, so it is not painted before its size is known. */
export function ForeignImage({ mostPixels, onError, style, ...image }: ForeignImageProps) {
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
