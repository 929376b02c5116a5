const minute = 60_000;

interface Crowd {
  told: number[]; // times of the announcements within the last minute
  last: number;
  isTooMuch: boolean;
}

// Limits announcements that others cause, such as those of people who enter or leave, because they would drown
// out conversations. Returns a function that counts an event and tells whether there have been too many of the
// same `kind`: after three announcements within a minute there are no more, until there was no such event for a
// minute.
export function watchCrowds(): (kind: string) => boolean {
  const crowds = new Map<string, Crowd>();
  return (kind) => {
    const now = performance.now();
    for (const [each, { last }] of crowds) if (now - last >= minute) crowds.delete(each);
    const crowd = crowds.get(kind) ?? { told: [], last: now, isTooMuch: false };
    crowds.set(kind, crowd);
    crowd.last = now;
    crowd.told = crowd.told.filter((time) => now - time < minute);
    crowd.isTooMuch ||= crowd.told.length === 3;
    if (!crowd.isTooMuch) crowd.told.push(now);
    return crowd.isTooMuch;
  };
}
