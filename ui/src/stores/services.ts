import type { Service } from '../backend/app';
import { quietly, request } from '../backend/backend';
import { Store, useStore } from './store';

// The external services that this build supports. If a function of the program needs a service that is not in
// this list, the program does not offer this function.
const known = new Store<readonly Service[]>([]);
let isAsked = false;

function services(): Store<readonly Service[]> {
  if (!isAsked) quietly(request('app:list-services').then((list) => known.set(list)));
  isAsked = true;
  return known;
}

export const hasService = (service: Service): boolean => services().get().includes(service);
export const useServices = (): readonly Service[] => useStore(services());
export const useService = (service: Service): boolean => useStore(services(), (all) => all.includes(service));
