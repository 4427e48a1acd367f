import { useState, useTransition } from 'react';
import { SearchField } from '#ui/controls/search-field.tsx';

interface HostSearchProps {
  placeholder: string;
  /** What the list shows. */
  query: string;
  onSearch: (query: string) => void;
}

/** Keeps the text to itself, so that a typed letter shows before the long list has followed. */
export function HostSearch({ placeholder, query, onSearch }: HostSearchProps) {
  const [text, setText] = useState(query);
  const [isFollowing, startTransition] = useTransition();
  // Another layout draws the field anew, maybe before the list has followed the last letters.
  if (!isFollowing && text !== query) setText(query);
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
