// What panels can show. A large content comes by `lazy(() => import(…))`.
