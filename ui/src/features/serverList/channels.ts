declare module '../../backend/channels' {
  interface Requests {
    'weblist:list-servers': [null, unknown]; // in the words of an outside service
  }
}
export {};
