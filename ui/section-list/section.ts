export interface Section<Item> {
  id: string;
  /** The first row of its card. */
  title?: string;
  /** Above its card, in the title's place. */
  caption?: string;
  items: readonly Item[];
  /** When not all of them have been loaded yet. */
  count?: number | undefined;
  /** Stands in the place of the items while there are none. */
  emptyText?: string;
}

/** Which sections show nothing but their title. */
export interface FoldedSections {
  has(sectionId: string): boolean;
  toggle(sectionId: string): void;
}
