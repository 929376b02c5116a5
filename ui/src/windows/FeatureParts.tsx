import type { ComponentType } from 'react';
import { Guarded } from '../components/Guarded';
import { features } from '../features';
import type { Parts, Slots } from '../features/feature';

let loaded: Parts[] = [];

// Loads a window's code and the components that features add to the window.
export async function withParts<Window>(window: Promise<Window>): Promise<Window> {
  loaded = await Promise.all(features.map(async ({ parts }) => (await parts?.())?.default ?? {}));
  return window;
}

// Shows the components that features add at a certain place of a window. If one of them fails, the others are
// still shown.
export function FeatureParts<Place extends keyof Slots>({ at, ...props }: { at: Place } & Slots[Place]) {
  return loaded.map((parts, i) => {
    const Part = parts[at] as ComponentType<object> | undefined;
    return (
      Part && (
        <Guarded key={i} about={props.server}>
          <Part {...props} />
        </Guarded>
      )
    );
  });
}
