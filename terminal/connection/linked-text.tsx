import { confirmExternalLink } from '#ui/external-pages/confirm-external-link.ts';
import styles from './linked-text.module.css';
import { splitLinks } from './split-links.ts';

/** What a server has written, with its web addresses to tap. */
export function LinkedText({ text }: { text: string }) {
  return splitLinks(text).map((part, index) =>
    part.isLink ? (
      <button
        // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text have no other name.
        key={index}
        type="button"
        className={styles.link}
        onClick={() => confirmExternalLink(part.text)}
      >
        {part.text}
      </button>
    ) : (
      part.text
    ),
  );
}
