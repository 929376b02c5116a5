import { outcomeText } from '../backend/backend';

// For what is done to several at once: one refusal does not protect the others, and whoever tries again only meets
// those that are left.
export function oneByOne<T>(
  items: T[],
  nameOf: (item: T) => string,
  work: (item: T) => Promise<unknown>,
): () => Promise<void> {
  let left = items;
  return async () => {
    const failures: { item: T; text: string }[] = [];
    for (const item of left) {
      try {
        await work(item);
      } catch (error) {
        failures.push({ item, text: outcomeText(error) });
      }
    }
    left = failures.map(({ item }) => item);
    const [only] = failures;
    if (!only) return;
    throw new Error(
      items.length === 1
        ? only.text
        : failures.map(({ item, text }) => `${nameOf(item)}: ${text}`).join('\n'),
    );
  };
}
