/** For a button without words. Its title is for the mouse: a screen reader would say it after the same name. */
export const namedIcon = (name: string) => ({ 'aria-label': name, title: name, 'aria-description': '' });
