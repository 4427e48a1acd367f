import { classNames } from './class-names.ts';
import type { Icon } from './icon.ts';
import styles from './icon-tile.module.css';

interface IconTileProps {
  icon: Icon;
  tone?: 'accent' | 'muted' | 'danger' | 'chosen';
  className?: string | undefined;
}

/** What a row begins with. */
export const IconTile = ({ icon: TileIcon, tone = 'accent', className }: IconTileProps) => (
  <span className={classNames(styles.tile, styles[tone], className)}>
    <TileIcon size={19} />
  </span>
);
