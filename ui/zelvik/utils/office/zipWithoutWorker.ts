// Stands in for a module of write-excel-file, which compresses larger sheets in a worker from a blob. The pages' security
// policy refuses such workers.

import { zipSync, type Zippable } from 'fflate'

export default async (files: Zippable) => zipSync(files).buffer
