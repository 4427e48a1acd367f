import { startTransition, useState } from 'react';
import { SearchField } from '#ui/controls/search-field.tsx';

interface HostSearchProps {
  placeholder: string;
  /** What the list shows: another layout draws the field anew. */
  query: string;
  onSearch: (query: string) => void;
}

/** Keeps the text to itself, so that a typed letter shows before the long list has followed. */
export function HostSearch({ placeholder, query, onSearch }: HostSearchProps) {
  const [text, setText] = useState(query);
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
