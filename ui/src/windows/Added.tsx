import { type ComponentType, Suspense } from 'react';
import { Guarded } from '../components/Guarded';
import { features } from '../features';
import type { Places } from '../features/feature';

// What the features show in one place. One that cannot be drawn leaves the others as they are.
export function Added<Place extends keyof Places>({ at, ...props }: { at: Place } & Places[Place]) {
  return features.map(({ parts }, i) => {
    const Part = parts?.[at] as ComponentType<object> | undefined;
    return (
      Part && (
        <Guarded key={i} about={props.server}>
          <Suspense>
            <Part {...props} />
          </Suspense>
        </Guarded>
      )
    );
  });
}
