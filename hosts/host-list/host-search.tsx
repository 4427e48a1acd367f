import { startTransition, useState } from 'react';
import { SearchField } from '#ui/controls/search-field.tsx';

interface HostSearchProps {
  placeholder: string;
  onSearch: (query: string) => void;
}

/** Keeps the text to itself, so that a typed letter shows before the long list has followed. */
export function HostSearch({ placeholder, onSearch }: HostSearchProps) {
  const [text, setText] = useState('');
  return (
    <SearchField
      value={text}
      placeholder={placeholder}
      onChangeText={(next) => {
        setText(next);
        startTransition(() => onSearch(next));
      }}
    />
  );
}
