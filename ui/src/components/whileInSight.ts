const places = new Map<Element, (isInSight: boolean) => void>();
let observer: IntersectionObserver | undefined;

// Calls `begin` when the element scrolls into view, or is about to. When it has left the view, the function
// that `begin` returned is called.
export function whileInSight(place: Element, begin: () => () => void): () => void {
  observer ??= new IntersectionObserver(
    (entries) => entries.forEach(({ target, isIntersecting }) => places.get(target)?.(isIntersecting)),
    { rootMargin: '100px' },
  );
  let end: (() => void) | undefined;
  places.set(place, (isInSight) => {
    end?.();
    end = isInSight ? begin() : undefined;
  });
  observer.observe(place);
  return () => {
    observer!.unobserve(place);
    places.delete(place);
    end?.();
  };
}
