import type { ComponentType } from 'react';
import { Guarded } from '../components/Guarded';
import { features } from '../features';
import type { Parts, Slots } from '../features/feature';

let loaded: Parts[] = [];

// Loads a window together with the parts that features add to it.
export async function withParts<Window>(window: Promise<Window>): Promise<Window> {
  loaded = await Promise.all(features.map(async ({ parts }) => (await parts?.())?.default ?? {}));
  return window;
}

// Shows what the features add in one place of a window. If one part cannot be drawn, the others stay.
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
