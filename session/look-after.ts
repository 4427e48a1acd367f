/**
 * Does something on a server, and looks at what has come of it. Also when it fails: a part may have been done. But why it has
 * failed is told at once, as the look may wait for the host for hours.
 */
export async function lookAfter<Result>(
  work: () => Promise<Result>,
  look: () => Promise<void>,
): Promise<Result> {
  const result = await work().catch((error) => {
    void look();
    throw error;
  });
  await look();
  return result;
}
