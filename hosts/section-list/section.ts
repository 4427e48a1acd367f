export interface Section<Item> {
  id: string;
  title: string;
  items: readonly Item[];
}

/** Which sections show nothing but their title. */
export interface FoldedSections {
  has(sectionId: string): boolean;
  toggle(sectionId: string): void;
}
