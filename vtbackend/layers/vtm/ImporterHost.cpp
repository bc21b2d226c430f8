/*
 * Holds the process's one importer host, a WaveImporter until SetInstance replaces it.
 */
#include "vtbackend/layers/vtm/ImporterHost.h"

#include "vtbackend/layers/vtm/WaveImporter.h"

namespace vtm {

namespace {

std::unique_ptr<ImporterHostWrapper>& CurrentInstance() {
    // Never deleted, so it can still be used while other statics are destroyed.
    static auto* instance = new std::unique_ptr<ImporterHostWrapper>(new WaveImporter);
    return *instance;
}

}  // namespace

ImporterHostWrapper& ImporterHostWrapper::Instance() {
    return *CurrentInstance();
}

void ImporterHostWrapper::SetInstance(std::unique_ptr<ImporterHostWrapper> inInstance) {
    // The former host is deleted here, and references to it from Instance end.
    CurrentInstance() = inInstance ? std::move(inInstance) : std::make_unique<WaveImporter>();
}

}  // namespace vtm
