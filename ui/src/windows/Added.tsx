import type { ComponentType } from 'react';
import { Guarded } from '../components/Guarded';
import { features } from '../features';
import type { Parts, Places } from '../features/feature';

let loaded: Parts[] = [];

// For a window that shows parts of the features: it opens once they are there.
export async function withParts<Window>(window: Promise<Window>): Promise<Window> {
  loaded = await Promise.all(features.map(async ({ parts }) => (await parts?.())?.default ?? {}));
  return window;
}

// What the features show in one place. One that cannot be drawn leaves the others as they are.
export function Added<Place extends keyof Places>({ at, ...props }: { at: Place } & Places[Place]) {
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
