declare module '../../backend/channels' {
  interface Requests {
    'weblist:list-servers': [null, unknown]; // the unchanged answer of an external service
  }
}
export {};
