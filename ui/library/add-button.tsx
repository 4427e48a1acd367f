import { Plus } from 'lucide-react';
import { IconButton } from '#ui/controls/icon-button.tsx';

/** Adds a record: for the header of their page. */
export const AddButton = ({ label, onPress }: { label: string; onPress: () => void }) => (
  <IconButton icon={Plus} appearance="plain" accessibilityLabel={label} onClick={onPress} />
);
