export type ContentWidth = 'form' | 'reading' | 'list' | 'wide' | 'full';

const maxWidths: Partial<Record<ContentWidth, number>> = { form: 680, reading: 760, list: 920, wide: 1180 };

/** How wide a page's content may grow; undefined: without limit. */
export const contentMaxWidth = (width: ContentWidth): number | undefined => maxWidths[width];
