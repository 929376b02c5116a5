const places = new Map<Element, (isInSight: boolean) => void>();
let observer: IntersectionObserver | undefined;

// Calls `begin` each time the element comes into sight, or nearly, and the function that `begin` returned
// when the element is out of sight again.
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
